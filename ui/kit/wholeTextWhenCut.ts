import type { MouseEvent } from "react"

/** For `onMouseEnter` of a name on one line: the tooltip gives the whole name when an ellipsis ends it. */
export function wholeTextWhenCut({ currentTarget: element }: MouseEvent<HTMLElement>): void {
  if (element.scrollWidth > element.clientWidth) element.title = element.textContent ?? ""
  else element.removeAttribute("title")
}
