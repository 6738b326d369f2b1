import { __label, __vis, boxOf, globals, shortened, tagOf } from "./find.ts"
import { stateOf } from "./read.ts"
import type { BrowserMark, PageAnswer } from "./requests.ts"

const CONTROLS =
  "a, button, input, select, textarea, [role=button], [role=link], [role=tab], [role=checkbox], [role=switch], [role=menuitem], [role=option], [role=textbox], [contenteditable=true], summary"
const DEFAULT_MARKS = 120
const MAX_MARKS = 300

/** Numbers the controls that can be seen, and keeps their elements for the steps to come. */
export function marksScript(max: number | undefined): PageAnswer {
  const limit = Math.min(MAX_MARKS, Math.max(1, max || DEFAULT_MARKS))
  const elements = __collect(limit)
  const marks = elements.map(
    (element, n): BrowserMark => ({
      n,
      tag: tagOf(element),
      text: shortened(__label(element), 90),
      ...boxOf(element),
      ...stateOf(element),
    }),
  )
  globals.__pmrMarks = elements
  globals.__pmrOverlay?.mark(marks)
  return { ok: true, count: marks.length, marks }
}

function __collect(limit: number): readonly Element[] {
  const elements: Element[] = []
  for (const element of document.querySelectorAll(CONTROLS)) {
    if (elements.length >= limit) break
    const { left, top, right, bottom } = element.getBoundingClientRect()
    const isOutside = bottom < 0 || right < 0 || top > innerHeight || left > innerWidth
    if (!isOutside && __vis(element)) elements.push(element)
  }
  return elements
}
