import { mediaDataUrlMime } from "./dataUrls.ts"

/** Longest side of a picture that a model gets. Larger ones are scaled down, none is enlarged. */
const MAX_IMAGE_SIDE = 1568
const PASSTHROUGH_IMAGE_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/gif", "image/webp"]
const PNG_SOURCE_TYPES: readonly string[] = [
  "image/png",
  "image/bmp",
  "image/x-icon",
  "image/vnd.microsoft.icon",
  "image/svg+xml",
  "image/tiff",
]
const MAX_PNG_DATA_URL_CHARS = 4_000_000

const PREVIEW_MAX_SIDE = 768
const PREVIEW_MAX_CHARS = 300_000

/** The small preview that is kept with a message; the picture itself when it is small already or fails. */
export async function downscaleImageForModel(dataUrl: string): Promise<string> {
  const image = await loadImageElement(dataUrl)
  if (!image) return dataUrl
  const small = image.naturalWidth <= PREVIEW_MAX_SIDE && image.naturalHeight <= PREVIEW_MAX_SIDE
  if (small && dataUrl.length < PREVIEW_MAX_CHARS) return dataUrl
  return encode(onWhite(drawn(image, PREVIEW_MAX_SIDE)), "image/jpeg", 0.82) ?? dataUrl
}

/** The copy that a model gets, in a format and size that every provider takes; null when it cannot be decoded. */
export async function normalizeImageAttachment(dataUrl: string): Promise<string | null> {
  const image = await loadImageElement(dataUrl)
  if (!image) return null
  const type = mediaDataUrlMime(dataUrl)
  const fits = Math.max(image.naturalWidth, image.naturalHeight) <= MAX_IMAGE_SIDE
  if (fits && PASSTHROUGH_IMAGE_TYPES.includes(type)) return dataUrl
  const canvas = drawn(image, MAX_IMAGE_SIDE)
  const png = PNG_SOURCE_TYPES.includes(type) ? encode(canvas, "image/png") : null
  return png && png.length <= MAX_PNG_DATA_URL_CHARS ? png : encode(onWhite(canvas), "image/jpeg", 0.92)
}

async function loadImageElement(dataUrl: string): Promise<HTMLImageElement | null> {
  const image = new Image()
  image.src = dataUrl
  try {
    await image.decode()
  } catch {
    return null
  }
  return image.naturalWidth && image.naturalHeight ? image : null
}

function drawn(image: HTMLImageElement, maxSide: number): HTMLCanvasElement | null {
  const scale = Math.min(1, maxSide / Math.max(image.naturalWidth, image.naturalHeight))
  const canvas = document.createElement("canvas")
  canvas.width = Math.max(1, Math.round(image.naturalWidth * scale))
  canvas.height = Math.max(1, Math.round(image.naturalHeight * scale))
  const context = canvas.getContext("2d")
  if (!context) return null
  context.imageSmoothingQuality = "high"
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas
}

/** JPEG knows no transparency, and would make black of it. */
function onWhite(canvas: HTMLCanvasElement | null): HTMLCanvasElement | null {
  const context = canvas?.getContext("2d")
  if (!canvas || !context) return null
  context.globalCompositeOperation = "destination-over"
  context.fillStyle = "white"
  context.fillRect(0, 0, canvas.width, canvas.height)
  return canvas
}

function encode(canvas: HTMLCanvasElement | null, type: string, quality?: number): string | null {
  const dataUrl = canvas?.toDataURL(type, quality)
  // A canvas that is too large for the engine encodes to "data:,".
  return dataUrl && mediaDataUrlMime(dataUrl) === type ? dataUrl : null
}
