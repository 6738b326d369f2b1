import { readableText } from "../pdf/text/readableText.ts"
import type { PdfTextRun } from "../pdf/text/textRun.ts"
import type { ReadLine } from "./missedWords.ts"

/** Blanks look wider than they are, since nothing is known of the room that belongs to each letter. */
const WIDER = 1.3

/** The lines of a scan, with marks between the columns of tables with empty cells. */
export function recognizedText(lines: readonly ReadLine[]): string {
  const heights = lines.map(({ bbox }) => bbox.y1 - bbox.y0).sort((one, other) => one - other)
  const size = WIDER * (heights[heights.length >> 1] ?? 0)
  const runs = lines.flatMap(({ words, bbox }) =>
    words.map(
      ({ text, bbox: { x0, x1 } }, index): PdfTextRun => ({
        str: text,
        x: x0,
        y: -bbox.y1,
        w: x1 - x0,
        size,
        angle: 0,
        endsLine: index === words.length - 1,
      }),
    ),
  )
  return readableText(runs)
}
