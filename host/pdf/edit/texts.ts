import { degrees } from "@cantoo/pdf-lib"
import { boxAround } from "../appearance.ts"
import { toColor } from "./colors.ts"
import { inked, pointOf, viewOf } from "./drawing.ts"
import { inLines } from "./lineEnds.ts"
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
  const start = fromPage(place)
  const maxWidth = edit.max_width || width - start.x - RIGHT_MARGIN
  const lineHeight = LINE_HEIGHT * size
  const { angle } = page.getRotation()
  const widthOf = (line: string) => font.widthOfTextAtSize(line, size)
  const lines = inLines(drawn, maxWidth, widthOf)
  const [right, foot] = [start.x + Math.max(...lines.map(widthOf)), start.y - lineHeight * (lines.length - 1)]
  const seen = `${Math.round(start.x)} points from the left and ${Math.round(start.y)} from the bottom of the page as it is seen, which is ${Math.round(width)} by ${Math.round(height)}`
  if (start.x < -1 || start.y + size / 2 > height + 1 || right > width + 1 || foot < -1)
    throw new Refusal(
      `not all of "${edit.text.slice(0, 60)}" would be on page ${edit.page}: it would begin ${seen}. Write it with another \`at\`, \`size\` or \`max_width\`.`,
    )
  if (angle % 360 !== 0 && edit.at !== undefined)
    editing.notes.push(
      `Page ${edit.page} is turned, and \`at\` counts on it as it is unturned: the text begins ${seen}.`,
    )

  page.drawText(lines.join("\n"), { ...place, size, color, font, rotate: degrees(angle), lineHeight })
  // It may stand on what was there, from its first line on.
  const corners = [place, toPage({ x: width, y: 0 }), toPage({ x: start.x, y: start.y + size })]
  editing.change(edited, { box: boxAround(corners.flatMap(({ x, y }) => [x, y])), kind: "asked" })
  return `text on page ${edit.page}`
}
