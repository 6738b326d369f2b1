/** How the writers read a picture by the path that a document gives. Throws when it can't be read. */
export type ReadPicture = (path: string) => Promise<Buffer>

export interface PictureSize {
  readonly width: number
  readonly height: number
  readonly type: "png" | "gif" | "jpg"
}

/** Web and data addresses, which are never fetched. */
export const isAddress = (target: string): boolean => /^(?:https?|data):/i.test(target)

/** In pixels, from the first bytes of a file; nothing for other kinds. */
export function imageSize(file: Buffer): PictureSize | undefined {
  if (file.length > 24 && file.readUInt32BE(0) === 0x89504e47)
    return { width: file.readUInt32BE(16), height: file.readUInt32BE(20), type: "png" }
  if (file.length > 10 && file.toString("latin1", 0, 3) === "GIF")
    return { width: file.readUInt16LE(6), height: file.readUInt16LE(8), type: "gif" }
  if (file.length > 4 && file.readUInt16BE(0) === 0xffd8) return jpegSize(file)
  return undefined
}

function jpegSize(file: Buffer): PictureSize | undefined {
  for (let at = 2; at + 10 <= file.length; ) {
    const marker = file[at + 1]!
    if (file[at] !== 0xff) at++
    else if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker))
      return { width: file.readUInt16BE(at + 7), height: file.readUInt16BE(at + 5), type: "jpg" }
    else at += 2 + file.readUInt16BE(at + 2)
  }
  return undefined
}
