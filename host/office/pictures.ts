import { messageOf } from "../../common/failure.ts"
import { orientationIn } from "../../common/photoOrientation.ts"

/** How the writers read a picture by the path that a document gives. Throws when it can't be read. */
export type ReadPicture = (path: string) => Promise<Buffer>

export interface PictureSize {
  readonly width: number
  readonly height: number
  readonly type: "png" | "gif" | "jpg"
  /** How everybody sees the picture: mirrored first, then turned clockwise. Phones store upright photos on their side. */
  readonly view: View
}

interface View {
  readonly degrees: 0 | 90 | 180 | 270
  readonly isMirrored: boolean
}

export interface Picture {
  readonly data: Buffer
  readonly size: PictureSize
}

/** Throws what to tell the user when the picture can't be put into a document. */
export async function loadPicture(path: string, readPicture: ReadPicture): Promise<Picture> {
  const skipped = `image "${path}" was skipped (only local files inside the working folder are embedded)`
  if (!path || isAddress(path)) throw new Error(skipped)
  const data = await readPicture(path).catch((error: NodeJS.ErrnoException) => {
    throw new Error(error.code === "ELOOP" ? skipped : `image not added (${messageOf(error)})`)
  })
  const size = imageSize(data)
  if (!size) throw new Error("image not added (it is not a PNG, JPEG or GIF picture)")
  return { data, size }
}

/** Web and data addresses, which are never fetched. */
const isAddress = (target: string): boolean => /^(?:https?|data):/i.test(target)

/** In pixels, from the first bytes of a file; nothing for other kinds. */
function imageSize(file: Buffer): PictureSize | undefined {
  if (file.length > 24 && file.readUInt32BE(0) === 0x89504e47)
    return { width: file.readUInt32BE(16), height: file.readUInt32BE(20), type: "png", view: AS_STORED }
  if (file.length > 10 && file.toString("latin1", 0, 3) === "GIF")
    return { width: file.readUInt16LE(6), height: file.readUInt16LE(8), type: "gif", view: AS_STORED }
  if (file.length > 4 && file.readUInt16BE(0) === 0xffd8) return jpegSize(file)
  return undefined
}

/** The width and height that the picture takes up once it stands as everybody sees it. */
export const shownSize = ({ width, height, view }: PictureSize) =>
  view.degrees % 180 === 0 ? { width, height } : { width: height, height: width }

const AS_STORED: View = { degrees: 0, isMirrored: false }

/** By the number that a camera writes for the way it was held. */
const views: Readonly<Record<number, View>> = {
  2: { degrees: 0, isMirrored: true },
  3: { degrees: 180, isMirrored: false },
  4: { degrees: 180, isMirrored: true },
  5: { degrees: 270, isMirrored: true },
  6: { degrees: 90, isMirrored: false },
  7: { degrees: 90, isMirrored: true },
  8: { degrees: 270, isMirrored: false },
}

function jpegSize(file: Buffer): PictureSize | undefined {
  let view = AS_STORED
  for (let at = 2; at + 10 <= file.length; ) {
    const marker = file[at + 1]!
    if (file[at] !== 0xff) {
      at++
      continue
    }
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker))
      return { width: file.readUInt16BE(at + 7), height: file.readUInt16BE(at + 5), type: "jpg", view }
    const end = at + 2 + file.readUInt16BE(at + 2)
    if (marker === 0xe1 && file.toString("latin1", at + 4, at + 10) === "Exif\0\0")
      view = views[orientationIn(file.subarray(at + 10, end)) ?? 1] ?? AS_STORED
    at = end
  }
  return undefined
}
