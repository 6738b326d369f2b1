import type { TextSource } from "../text/textSource.ts"

/** A scan can carry a stamp or a page number. */
const FEW_LETTERS = 200
const LARGE_SHARE = 0.3

/** The pages that show words which no search finds: scans without their text, drawn letters, redacted pages. */
export async function picturePages(texts: TextSource, count: number): Promise<number[]> {
  const numbers = Array.from({ length: count }, (_, index) => index + 1)
  const layers = await texts.layersOf(numbers)
  const found: number[] = []
  for (const [index, { normRaw }] of layers.entries()) {
    if (normRaw.length > FEW_LETTERS) continue
    using glyphs = await texts.glyphsOf(index + 1)
    const share = glyphs.pictureShare()
    if (share !== undefined && (share > LARGE_SHARE || !normRaw.trim())) found.push(index + 1)
  }
  return found
}
