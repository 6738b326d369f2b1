import type { Box } from "../appearance.ts"
import type { TextSource } from "../text/textSource.ts"

const LARGE_SHARE = 0.1
/** A centimetre in points. */
const LEAST_SIDE = 28.3

export interface PicturePage {
  readonly page: number
  /** Most of it is pictures, or it has no text at all. */
  readonly isWhole: boolean
}

/** A picture that takes only a little of its pages, and where it stands on the first of them. */
export interface SmallPicture {
  readonly pages: readonly [number, ...number[]]
  readonly box: Box
}

/**
 * The pages that may show words which no search finds: scans, letters with a large picture, drawn letters, redacted pages.
 * Text that was recognised in a scan says little: names are often misread. And the small pictures on all others, such as
 * business cards, each once.
 */
export async function picturePages(
  texts: TextSource,
  count: number,
): Promise<{ pages: PicturePage[]; small: SmallPicture[] }> {
  const numbers = Array.from({ length: count }, (_, index) => index + 1)
  const layers = await texts.layersOf(numbers)
  const pages: PicturePage[] = []
  const small = new Map<string, { readonly pages: [number, ...number[]]; readonly box: Box }>()
  for (const [index, { normRaw }] of layers.entries()) {
    const page = index + 1
    using glyphs = await texts.glyphsOf(page)
    const share = glyphs.pictureShare()
    const hasText = Boolean(normRaw.trim())
    if (share === undefined) continue
    if (share > LARGE_SHARE || !hasText) {
      pages.push({ page, isWhole: !hasText || glyphs.isPicture() })
      continue
    }
    for (const { box, keys } of wholePictures(glyphs.pictures())) {
      const [left, bottom, right, top] = box
      const key = keys.join()
      if ((right - left) * (top - bottom) < LEAST_SIDE ** 2) continue
      const known = small.get(key)
      if (!known) small.set(key, { pages: [page], box })
      else if (known.pages.at(-1) !== page) known.pages.push(page)
    }
  }
  return { pages, small: [...small.values()] }
}

interface WholePicture {
  readonly box: Box
  readonly keys: readonly string[]
}

/** Some programs divide a picture into stripes. */
function wholePictures(pieces: readonly { readonly box: Box; readonly key: string }[]): WholePicture[] {
  const whole: WholePicture[] = []
  for (const { box, key } of pieces) {
    const at = whole.findIndex((one) => touch(one.box, box))
    if (at < 0) whole.push({ box, keys: [key] })
    else {
      const [left, bottom, right, top] = whole[at]!.box
      const joined: Box = [
        Math.min(left, box[0]),
        Math.min(bottom, box[1]),
        Math.max(right, box[2]),
        Math.max(top, box[3]),
      ]
      whole[at] = { box: joined, keys: [...whole[at]!.keys, key] }
    }
  }
  return whole
}

const touch = (one: Box, other: Box): boolean =>
  one[0] < other[2] + 1 && other[0] < one[2] + 1 && one[1] < other[3] + 1 && other[1] < one[3] + 1
