import { type PDFDict, PDFName, PDFNumber, PDFParser, PDFRef } from "@cantoo/pdf-lib"

type Options = Parameters<typeof PDFParser.forBytesWithOptions>

/**
 * Reads streams to the length that they say, also when that stands in an object of its own. The library looks for the
 * words "stream" and "endstream" then, which can be part of the content, and takes a line end before them for its own.
 */
class WholeStreamsParser extends PDFParser {
  readonly #file: Buffer
  #dict: PDFDict | undefined

  constructor(...options: Options) {
    super(...options)
    const [{ buffer, byteOffset, byteLength }] = options
    this.#file = Buffer.from(buffer, byteOffset, byteLength)
  }

  protected override parseDict(ref?: PDFRef): PDFDict {
    this.#dict = super.parseDict(ref)
    return this.#dict
  }

  protected override findEndOfStreamFallback(position: ReturnType<typeof this.bytes.position>): number {
    const start = this.bytes.offset()
    const told = this.#endAsTold(start, start)
    if (told !== undefined) return told
    const end = super.findEndOfStreamFallback(position)
    return this.#endAsTold(start, end) ?? end
  }

  /** Where the stream ends by its length, when the word stands there; nothing when the length is not found. */
  #endAsTold(start: number, from: number): number | undefined {
    const place = this.#dict?.get(PDFName.of("Length"))
    const length = place instanceof PDFRef ? this.#numberAt(place, from) : undefined
    if (length === undefined) return undefined
    const after = /^\s*endstream/.exec(this.#file.toString("latin1", start + length, start + length + 20))
    if (!after) return undefined
    this.bytes.moveTo(start + length + after[0].length)
    return start + length
  }

  /** It stands before the stream or soon behind it. */
  #numberAt(place: PDFRef, from: number): number | undefined {
    const known = this.context.lookup(place)
    if (known instanceof PDFNumber) return known.asNumber()
    const title = `\n${place.objectNumber} ${place.generationNumber} obj`
    const near = this.#file.subarray(from, from + FAR)
    const at = near.indexOf(title)
    const found =
      at < 0 ? undefined : /^\s*(\d+)\s*endobj/.exec(near.toString("latin1", at + title.length, at + title.length + 40))
    return found ? Number(found[1]) : undefined
  }
}

const FAR = 1_000_000

/** From now on, all documents are read so. */
export function readWholeStreams(): void {
  PDFParser.forBytesWithOptions = (...options) => new WholeStreamsParser(...options)
}
