import type { TextSource } from "../text/textSource.ts"

const LARGE_SHARE = 0.1

export interface PicturePage {
  readonly page: number
  /** Most of it is pictures, or it has no text at all. */
  readonly isWhole: boolean
}

/**
 * The pages that may show words which no search finds: scans, letters with a large picture, drawn letters, redacted pages.
 * Text that was recognised in a scan says little: names are often misread.
 */
export async function picturePages(texts: TextSource, count: number): Promise<PicturePage[]> {
  const numbers = Array.from({ length: count }, (_, index) => index + 1)
  const layers = await texts.layersOf(numbers)
  const found: PicturePage[] = []
  for (const [index, { normRaw }] of layers.entries()) {
    using glyphs = await texts.glyphsOf(index + 1)
    const share = glyphs.pictureShare()
    const hasText = Boolean(normRaw.trim())
    if (share !== undefined && (share > LARGE_SHARE || !hasText))
      found.push({ page: index + 1, isWhole: !hasText || glyphs.isPicture() })
  }
  return found
}
