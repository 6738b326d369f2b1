import { afterPage } from "./afterPage.ts"

/** The browser's menu serves where there is text to edit or to copy; elsewhere there is none. */
export function limitContextMenu(): void {
  afterPage("contextmenu", (event) => {
    // A terminal brings its text field under the pointer only now, and the browser's menu is for what it finds there.
    const places = [event.composedPath()[0], document.elementFromPoint(event.clientX, event.clientY)]
    const serves = places.some((place) => place instanceof Node && (isEditable(place) || isSelected(place)))
    if (!serves) event.preventDefault()
  })
}

function isEditable(node: Node): boolean {
  const element = node instanceof HTMLElement ? node : node.parentElement
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement || !!element?.isContentEditable
}

function isSelected(node: Node): boolean {
  const selection = window.getSelection()
  return !!selection && !selection.isCollapsed && selection.containsNode(node, true)
}
