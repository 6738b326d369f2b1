/**
 * For a text field whose text was changed by other means than the browser's own: it would play its undoable steps on words
 * that are no longer there. A field that is moved begins a new list, and keeps the caret, the focus and what is being
 * composed, even when it moves to where it is.
 */
export function forgetSteps(field: HTMLElement): void {
  field.parentNode?.moveBefore?.(field, field.nextSibling)
}
