import { PDFArray, type PDFDict, PDFHexString, PDFName, type PDFObject, PDFString } from "@cantoo/pdf-lib"

export interface WrittenText {
  readonly text: string
  replace(text: string): void
}

// Texts that programs write for each other.
const machineKeys = new Set(["CheckSum", "DA", "ID", "Lang"].map(PDFName.of))

/** The texts in a document's objects that people have written or read: titles, comments, values, descriptions. */
export function writtenTexts(containers: readonly (PDFDict | PDFArray)[]): WrittenText[] {
  const texts: WrittenText[] = []
  const add = (value: PDFObject, replace: (value: PDFObject) => void) => {
    const text = textOf(value)
    if (text !== undefined) texts.push({ text, replace: (other) => replace(PDFHexString.fromText(other)) })
  }
  for (const container of containers)
    if (container instanceof PDFArray)
      for (const [index, value] of container.asArray().entries()) add(value, (other) => container.set(index, other))
    else
      for (const [key, value] of container.entries())
        if (!machineKeys.has(key)) add(value, (other) => container.set(key, other))
  return texts
}

const DATE = /^D:\d{4}/

/** Nothing for dates, and for bytes such as those of colour tables, which are written like texts. */
export function textOf(value: PDFObject | undefined): string | undefined {
  if (!(value instanceof PDFString || value instanceof PDFHexString)) return undefined
  const bytes = value.asBytes()
  const isWide = bytes[0] === 0xfe && bytes[1] === 0xff
  if (!isWide && bytes.some((byte) => byte < 9 || (byte > 13 && byte < 24))) return undefined
  const text = value.decodeText()
  return DATE.test(text) ? undefined : text
}
