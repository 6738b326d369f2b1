import { isUtf8 } from "node:buffer"
import {
  PDFArray,
  type PDFContext,
  type PDFDict,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFString,
  pdfDocEncodingDecode,
} from "@cantoo/pdf-lib"

export interface WrittenText {
  readonly text: string
  replace(text: string): void
}

// Texts that programs write for each other.
const machineKeys = new Set(["CheckSum", "DA", "ID", "Lang"].map(PDFName.of))

/**
 * The texts in a document's objects that people have written or read: titles, comments, values, descriptions. Some
 * programs make each an object of its own.
 */
export function writtenTexts(context: PDFContext, containers: readonly (PDFDict | PDFArray)[]): WrittenText[] {
  const texts: WrittenText[] = []
  const add = (value: PDFObject, replace: (value: PDFObject) => void) => {
    const text = textOf(value)
    if (text !== undefined) texts.push({ text, replace: (other) => replace(PDFHexString.fromText(other)) })
  }
  for (const [ref, object] of context.enumerateIndirectObjects()) add(object, (other) => context.assign(ref, other))
  for (const container of containers)
    if (container instanceof PDFArray)
      for (const [index, value] of container.asArray().entries()) add(value, (other) => container.set(index, other))
    else
      for (const [key, value] of container.entries())
        if (!machineKeys.has(key)) add(value, (other) => container.set(key, other))
  return texts
}

export const decoded = (value: PDFString | PDFHexString): string => textOfBytes(value.asBytes())

/** The library reads all characters in one call, which has room for so many only. */
const LONG = 50_000

/** In any of the forms that programs write, allowed or not: many viewers and all searches of a file understand them. */
export function textOfBytes(given: Uint8Array): string {
  const [first, second] = given
  if (first === 0xfe && second === 0xff)
    return Buffer.from(given.subarray(2, given.length & ~1))
      .swap16()
      .toString("utf16le")
  if (first === 0xff && second === 0xfe) return Buffer.from(given.subarray(2)).toString("utf16le")
  const bytes = given.includes(0) ? given.filter((byte) => byte !== 0) : given
  if (isUtf8(bytes)) return Buffer.from(bytes).toString("utf8")
  const starts = Array.from({ length: Math.ceil(bytes.length / LONG) }, (_, index) => index * LONG)
  return starts.map((start) => pdfDocEncodingDecode(bytes.subarray(start, start + LONG))).join("")
}

export const bytesOfText = (value: PDFObject | undefined): Uint8Array =>
  value instanceof PDFString || value instanceof PDFHexString ? value.asBytes() : new Uint8Array()

const DATE = /^D:\d{4}/

/** Nothing for dates, and for bytes such as those of colour tables, which are written like texts. */
export function textOf(value: PDFObject | undefined): string | undefined {
  if (!(value instanceof PDFString || value instanceof PDFHexString)) return undefined
  const bytes = value.asBytes()
  const isWide = bytes[0]! >= 0xfe && bytes[0]! + bytes[1]! === 0x1fd
  if (!isWide && bytes.some((byte) => (byte > 0 && byte < 9) || (byte > 13 && byte < 24))) return undefined
  const text = decoded(value)
  return DATE.test(text) ? undefined : text
}
