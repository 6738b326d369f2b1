export type PictureType = "image/png" | "image/jpeg" | "image/gif" | "image/webp"

/** Told by the first bytes; nothing for what models cannot be shown. */
export function pictureType(start: Uint8Array): PictureType | undefined {
  const text = Buffer.from(start.subarray(0, 12)).toString("latin1")
  if (text.startsWith("\x89PNG\r\n")) return "image/png"
  if (text.startsWith("\xff\xd8\xff")) return "image/jpeg"
  if (/^GIF8[79]a/.test(text)) return "image/gif"
  return /^RIFF[\s\S]{4}WEBP/.test(text) ? "image/webp" : undefined
}
