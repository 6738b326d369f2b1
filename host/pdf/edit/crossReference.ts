import { PDFContext, PDFObjectParser, PDFRawStream, PDFXRefStreamParser } from "@cantoo/pdf-lib"

interface Place {
  /** Where the object stands, or the number of the stream that it is packed into. */
  readonly offset: number
  readonly inObjectStream: boolean
}

const TABLE = /^\s*xref\s/
const STREAM = /^\s*\d+ \d+ obj\b/

/** Which kind of cross-reference begins there, if any. */
export function kindAt(file: Buffer, start: number): "table" | "stream" | undefined {
  const text = file.toString("latin1", start, start + 40)
  if (TABLE.test(text)) return "table"
  return STREAM.test(text) ? "stream" : undefined
}

/**
 * Whether all these objects stand where the file's last cross-reference says. Many programs look nowhere else, while the
 * readers here search a damaged file and find them all the same.
 */
export function areFound(file: Buffer, numbers: Iterable<number>): boolean {
  const end = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(file.toString("latin1", file.length - 60))
  const start = Number(end?.[1] ?? file.length)
  const kind = kindAt(file, start)
  if (!kind) return false
  const places = kind === "table" ? readTable(file, start) : readStream(file, start)
  const isFound = (number: number): boolean => {
    const place = places.get(number)
    if (!place) return false
    if (place.inObjectStream) return isFound(place.offset)
    const title = file.toString("latin1", place.offset, place.offset + 30)
    return title.startsWith(`${number} `) && STREAM.test(title)
  }
  return [...numbers].every(isFound)
}

/** Without what it lists beyond the size that it tells, which counts as missing. */
function readTable(file: Buffer, start: number): Map<number, Place> {
  const [table = "", trailer = ""] = file.toString("latin1", start).split("trailer")
  const size = Number(/\/Size (\d+)/.exec(trailer)?.[1])
  const places = new Map<number, Place>()
  let next = 0
  for (const [, first, , kind] of table.matchAll(/(\d+) (\d+)(?: ([nf]))?\s*\n/g)) {
    if (kind === "n" && next < size) places.set(next, { offset: Number(first), inObjectStream: false })
    next = kind ? next + 1 : Number(first)
  }
  return places
}

function readStream(file: Buffer, start: number): Map<number, Place> {
  const [title] = STREAM.exec(file.toString("latin1", start, start + 40))!
  const stream = PDFObjectParser.forBytes(file.subarray(start + title.length), PDFContext.create()).parseObject()
  if (!(stream instanceof PDFRawStream)) return new Map()
  const entries = PDFXRefStreamParser.forStream(stream).parseIntoContext()
  return new Map(entries.filter(({ deleted }) => !deleted).map((entry) => [entry.ref.objectNumber, entry]))
}
