import { base64ToBytes } from "../../../common/base64.ts"
import { dataUrlPayload, mediaDataUrlMime } from "./dataUrls.ts"
import { type PictureCopy, scalePicture } from "./scalePicture.ts"

export interface PictureTask {
  readonly id: number
  readonly copy: PictureCopy
  readonly dataUrl: string
}

export interface PictureAnswer {
  readonly id: number
  /** Null when it cannot be decoded here. */
  readonly scaled: string | null
}

/** One after another: a photo takes fifty megabytes while it is being scaled. */
let turn = Promise.resolve()

self.onmessage = ({ data: { id, copy, dataUrl } }: MessageEvent<PictureTask>) => {
  turn = turn.then(async () => {
    const scaled = await scale(copy, dataUrl).catch(() => null)
    postMessage({ id, scaled } satisfies PictureAnswer)
  })
}

async function scale(copy: PictureCopy, dataUrl: string): Promise<string | null> {
  const source = await decoded(dataUrl)
  return scalePicture(copy, dataUrl, { source, width: source.width, height: source.height })
}

/** Both copies of a picture are asked for one after the other, and decoding takes the longest. */
let last: { readonly dataUrl: string; readonly bitmap: ImageBitmap } | undefined

async function decoded(dataUrl: string): Promise<ImageBitmap> {
  if (last?.dataUrl === dataUrl) return last.bitmap
  last?.bitmap.close()
  last = undefined
  const bitmap = await createImageBitmap(
    new Blob([base64ToBytes(dataUrlPayload(dataUrl))], { type: mediaDataUrlMime(dataUrl) }),
  )
  last = { dataUrl, bitmap }
  return bitmap
}
