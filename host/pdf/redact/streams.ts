import { deflateSync, inflateSync } from "node:zlib"
import {
  decodePDFRawStream,
  PDFArray,
  PDFContentStream,
  PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRawStream,
  type PDFStream,
} from "@cantoo/pdf-lib"
import { textOfBytes } from "./writtenTexts.ts"

const name = PDFName.of
const MAX_BYTES = 300_000_000

/** The content of a stream; nothing when it is packed in a way that only a viewer of pictures understands. */
export function contentOf(stream: PDFStream): Uint8Array | undefined {
  if (stream instanceof PDFContentStream) return stream.getUnencodedContents()
  if (!(stream instanceof PDFRawStream)) return undefined
  const filter = stream.dict.lookup(name("Filter"))
  const parameters = stream.dict.lookup(name("DecodeParms"))
  const names = filter instanceof PDFArray ? filter.asArray() : filter ? [filter] : []
  if (names.length === 0) return stream.contents
  if (names.length === 1 && names[0] === name("FlateDecode") && !parameters)
    try {
      return inflateSync(stream.contents, { maxOutputLength: MAX_BYTES })
    } catch {
      // The library below also reads streams that are cut off.
    }
  try {
    return decodePDFRawStream(stream).decode()
  } catch {
    return undefined
  }
}

const programs = ["Type1C", "CIDFontType0C", "OpenType"].map(name)
const machinery = ["Length1", "FunctionType", "ShadingType", "HalftoneType"].map(name)

/** Typefaces, colour profiles and the like: they hold no words of the document, though many names. */
export function isMachinery(stream: PDFStream): boolean {
  const { dict } = stream
  if (machinery.some((key) => dict.has(key))) return true
  if (programs.some((program) => dict.get(name("Subtype")) === program)) return true
  if (dict.has(name("N")) && !dict.has(name("Type"))) return true
  const content = contentOf(stream)
  return content !== undefined && bufferOf(content).subarray(0, 3000).includes("begincmap")
}

const bufferOf = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)

const photographs = [name("DCTDecode"), name("JPXDecode")]

/** A picture in a file format of its own, which can hold more than the picture. */
export function isPhotograph({ dict }: PDFStream): boolean {
  const filter = dict.lookup(name("Filter"))
  return photographs.some((one) => filter === one || (filter instanceof PDFArray && filter.asArray().includes(one)))
}

export const isPicture = ({ dict }: PDFStream): boolean => dict.get(name("Subtype")) === name("Image")

/** Drawings with contents like those of pages: forms and patterns. */
export const isDrawing = ({ dict }: PDFStream): boolean =>
  dict.get(name("Subtype")) === name("Form") || (dict.has(name("PatternType")) && dict.has(name("BBox")))

interface PropertyText {
  readonly text: string
  readonly from: number
  readonly to: number
}

/**
 * The texts in the properties of a page's content, such as what a picture stands for. The texts that it draws are not
 * among them: they need the page's fonts.
 */
export function propertyTexts(content: Uint8Array): PropertyText[] {
  const source = bufferOf(content).toString("latin1")
  const texts: PropertyText[] = []
  let depth = 0
  for (const { 0: token, index: from } of source.matchAll(
    /<<|>>|\((?:\\[\s\S]|[^\\()]|\((?:\\[\s\S]|[^\\()])*\))*\)|<[\da-fA-F\s]*>|%[^\r\n]*/g,
  )) {
    const add = (text: string) => texts.push({ text, from, to: from + token.length })
    if (token === "<<") depth++
    else if (token === ">>") depth--
    else if (token[0] === "%") add(token)
    else if (depth > 0) add(token[0] === "<" ? hexText(token) : literalText(token))
  }
  return texts
}

/** The stream with other texts in its properties; nothing when none of them changes. */
export function withProperties(stream: PDFStream, change: (text: string) => string): PDFStream | undefined {
  const content = contentOf(stream)
  const changed = content ? propertyTexts(content).filter(({ text }) => change(text) !== text) : []
  if (!content || changed.length === 0) return undefined
  const pieces: Uint8Array[] = []
  let end = 0
  for (const { text, from, to } of changed) {
    // A comment of the program that made the page is of no use to its readers.
    const other = content[from] === PERCENT ? "" : PDFHexString.fromText(change(text)).toString()
    pieces.push(content.subarray(end, from), Buffer.from(other))
    end = to
  }
  const { dict } = stream
  dict.set(name("Filter"), name("FlateDecode"))
  dict.delete(name("DecodeParms"))
  return PDFRawStream.of(dict, deflateSync(Buffer.concat([...pieces, content.subarray(end)])))
}

const PERCENT = 37

const hexText = (token: string): string => textOfBytes(Buffer.from(token.replace(/[<>\s]/g, ""), "hex"))

const literalText = (token: string): string =>
  textOfBytes(
    Buffer.from(
      token
        .slice(1, -1)
        .replace(/\\([0-7]{1,3}|[\s\S])/g, (_, code) =>
          /^[0-7]/.test(code) ? String.fromCharCode(Number.parseInt(code, 8) & 255) : code,
        ),
      "latin1",
    ),
  )

/** The streams that pages are drawn from. */
export function pageContents(containers: readonly (PDFDict | PDFArray)[]): Set<PDFObject> {
  const contents = new Set<PDFObject>()
  for (const container of containers) {
    if (!(container instanceof PDFDict) || container.get(name("Type")) !== name("Page")) continue
    const content = container.lookup(PDFName.Contents)
    if (content instanceof PDFArray) for (let at = 0; at < content.size(); at++) contents.add(content.lookup(at)!)
    else if (content) contents.add(content)
  }
  return contents
}
