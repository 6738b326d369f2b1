/** Replaces the text of the message box as if the user had typed it, so that undo brings the old one back. */
export function rewriteBox(box: HTMLTextAreaElement, text: string, caret = text.length): void {
  box.focus({ preventScroll: true })
  box.select()
  // No other way of changing a text field keeps its list of undoable steps.
  if (text) document.execCommand("insertText", false, text)
  else document.execCommand("delete")
  box.setSelectionRange(caret, caret)
}
