/** What is copied out of a chat, a note or a document: its words as they were written, and nothing of how they look here. */
const PAGES = ".prose, .message, .pmr-doc-page"

/** What is selected, as it was written: a formula is its TeX, a list has its numbers, and code has no label. */
export function selectedText(): string {
  const copy = selectedCopy()
  return copy ? textOf(copy) : ""
}

type CopyEvent = Pick<ClipboardEvent, "target" | "defaultPrevented" | "clipboardData" | "preventDefault">

/** Answers a copy event with that text. Fields copy for themselves. */
export function copySelection(event: CopyEvent): void {
  const isInField = event.target instanceof Element && event.target.closest("input, textarea")
  const copy = event.defaultPrevented || isInField ? null : selectedCopy()
  if (!copy) return
  event.preventDefault()
  event.clipboardData?.setData("text/plain", textOf(copy))
  // Programs that take the markup number their lists themselves.
  for (const number of copy.querySelectorAll("li [data-added]")) number.remove()
  event.clipboardData?.setData("text/html", copy.innerHTML)
}

function selectedCopy(): HTMLElement | null {
  const selection = document.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return null
  const range = selection.getRangeAt(0).cloneRange()
  const [first, last] = [range.startContainer, range.endContainer].map((end) => elementOf(end)?.closest("[data-tex]"))
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)

  const content = range.cloneContents()
  // What Pelmora adds to a document, such as the frame around a section, bears its mark.
  for (const unread of content.querySelectorAll("figcaption, iframe, script, style, [data-pmr]")) unread.remove()
  for (const formula of content.querySelectorAll<HTMLElement>("[data-tex]")) {
    formula.replaceChildren(formula.dataset.tex ?? "")
  }
  for (const button of content.querySelectorAll("button")) {
    if (!button.textContent && !button.querySelector("img")) button.remove()
  }
  for (const tick of content.querySelectorAll<HTMLElement>(".tick, input[type=checkbox]")) {
    const isDone = tick instanceof HTMLInputElement ? tick.checked : tick.ariaLabel === "Done"
    tick.replaceWith(isDone ? "☑ " : "☐ ")
  }
  for (const item of content.querySelectorAll<HTMLElement>("[data-number]")) {
    const number = Object.assign(document.createElement("span"), { textContent: `${item.dataset.number} ` })
    number.dataset.added = ""
    if (item.textContent) (item.firstChild instanceof HTMLParagraphElement ? item.firstChild : item).prepend(number)
  }
  const copy = document.createElement("div")
  copy.append(withSurroundings(content, elementOf(range.commonAncestorContainer)))
  return copy
}

/** The elements around a passage decide how its blanks, lines and cells read. */
function withSurroundings(content: Node, around: Element | null): Node {
  if (!around?.closest(PAGES)) return content
  const shell = around.cloneNode(false)
  shell.appendChild(content)
  return withSurroundings(shell, around.parentElement)
}

/** Only what is laid out has lines. */
function textOf(copy: HTMLElement): string {
  copy.style.cssText = "position: fixed; opacity: 0; user-select: text"
  document.body.append(copy)
  // biome-ignore lint/performance/useDomNodeTextContent: the lines are what is wanted
  const text = copy.innerText
  copy.remove()
  return text
}

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement)
