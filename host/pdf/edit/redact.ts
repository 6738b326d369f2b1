import { countOf } from "../../../common/countOf.ts"
import { drawAlong, inked } from "./drawing.ts"
import { listed, type Operation } from "./operation.ts"

const MARGIN = 1

/** Blackens the words. They are gone once the page has become a picture, at the end of the call. */
export const redact: Operation = async (editing, edit) => {
  const hits = await editing.locate(edit)
  for (const { page, lines } of hits) {
    for (const { x0, x1, y0, y1, angle } of lines)
      drawAlong(page.page, angle, () => {
        const box = { x: x0 - MARGIN, y: y0, width: x1 - x0 + 2 * MARGIN, height: y1 - y0 }
        page.page.drawRectangle({ ...box, color: inked([0, 0, 0]) })
      })
    editing.redacted.add(page)
  }
  editing.redactedWordings.push(edit.find!)
  return `redacted ${countOf(hits.length, "place")} (pages ${listed(editing.numbersOf(hits))})`
}
