import { afterPage } from "./afterPage.ts"

/** The browser's menu serves where there is text to edit or to copy; elsewhere there is none. */
export function limitContextMenu(): void {
  afterPage("contextmenu", (event) => {
    const target = event.composedPath()[0]
    if (!(target instanceof Node) || !(isEditable(target) || isSelected(target))) event.preventDefault()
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
