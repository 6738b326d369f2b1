import type { DocumentCheck } from "../../../common/records/tools.ts"
import { readZip, unpack } from "../zip.ts"

const MAX_PART_BYTES = 200_000_000

/** What really is in a presentation. */
export function inspectPptx(file: Uint8Array): DocumentCheck {
  const slides = readZip(file).filter(({ name }) => /^ppt\/slides\/slide\d+\.xml$/.test(name))
  const textRuns = slides.reduce(
    (count, slide) => count + unpack(slide, MAX_PART_BYTES).toString("utf8").split("<a:t>").length - 1,
    0,
  )
  const warning =
    slides.length === 0 ? "the deck has no slides" : textRuns === 0 ? "no text was written to any slide" : undefined
  return {
    complete: !warning,
    slides: slides.length,
    text_runs: textRuns,
    ...(warning && { warnings: [warning] }),
  }
}
