import { degrees } from "@cantoo/pdf-lib"
import { boxAround } from "../appearance.ts"
import { toColor } from "./colors.ts"
import { inked, pointOf, viewOf } from "./drawing.ts"
import type { Operation } from "./operation.ts"
import { Refusal } from "./refusal.ts"
import { typesetOrRefuse } from "./typefaces.ts"

const FROM_EDGE = 40
const RIGHT_MARGIN = 20
const LINE_HEIGHT = 1.25

/** New text, upright for whoever reads the page. */
export const text: Operation = async (editing, edit) => {
  const edited = editing.pageAt(edit.page, `\`page\` must be between 1 and ${editing.pages.length}.`)
  const { page } = edited
  if (!edit.text?.trim()) throw new Refusal("`text` must not be empty.")
  const { text: drawn, font } = await typesetOrRefuse(editing.typefaces, edit.text)
  const color = inked(toColor(edit.color, "black"))
  const { width, height, toPage, fromPage } = viewOf(page)
  const place = pointOf(edit.at) ?? toPage({ x: FROM_EDGE, y: height - FROM_EDGE })
  const size = edit.size && edit.size > 0 ? edit.size : 11
  page.drawText(drawn, {
    ...place,
    size,
    color,
    font,
    rotate: degrees(page.getRotation().angle),
    maxWidth: edit.max_width || width - fromPage(place).x - RIGHT_MARGIN,
    lineHeight: LINE_HEIGHT * size,
  })
  // It may stand on what was there, from its first line on.
  const corners = [place, toPage({ x: width, y: 0 }), toPage({ x: fromPage(place).x, y: fromPage(place).y + size })]
  editing.change(edited, { box: boxAround(corners.flatMap(({ x, y }) => [x, y])), kind: "asked" })
  return `text on page ${edit.page}`
}
