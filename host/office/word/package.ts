import { isUtf8 } from "node:buffer"
import { pack, readZip, unpack, writeZip, type ZipEntry } from "../zip.ts"

/** The part that holds the text. */
export const DOC_PART = "word/document.xml"

/** Parts with text of their own, which is read but has no paragraph numbers. */
export const AUX_PART_RE = /^word\/(?:header\d*|footer\d*|footnotes|endnotes)\.xml$/

const MAX_PART_BYTES = 100_000_000
const PROTECTED = Buffer.from("EncryptedPackage", "utf16le")

export interface WordPackage {
  readonly entries: readonly ZipEntry[]
  /** The text of the document part. */
  readonly xml: string
}

/** The parts of a package as texts, while some of them are edited. */
export class PackageTexts {
  readonly #entries: readonly ZipEntry[]
  readonly #changed = new Map<string, string>()

  constructor({ entries }: WordPackage) {
    this.#entries = entries
  }

  get names(): readonly string[] {
    return this.#entries.map(({ name }) => name)
  }

  /** "" for a part that isn't there. */
  read(name: string): string {
    const entry = this.#entries.find((one) => one.name === name)
    return this.#changed.get(name) ?? (entry ? readPart(entry) : "")
  }

  write(name: string, xml: string): void {
    this.#changed.set(name, xml)
  }

  /** The new package. What wasn't changed stays as it is, to the byte. */
  pack(): Buffer {
    return writeZip(
      this.#entries.map((entry) => {
        const xml = this.#changed.get(entry.name)
        return xml === undefined ? entry : { ...pack(entry.name, Buffer.from(xml)), modified: entry.modified }
      }),
    )
  }
}

export function openPackage(document: Uint8Array): WordPackage {
  const entries = readEntries(document)
  const part = entries.find((entry) => entry.name === DOC_PART)
  if (!part) throw new Error("this .docx has no word/document.xml — it is not a Word document package")
  return { entries, xml: readPart(part) }
}

function readEntries(document: Uint8Array): ZipEntry[] {
  try {
    return readZip(document)
  } catch {
    if (Buffer.from(document).includes(PROTECTED)) throw new Error("this .docx is protected by a password")
    throw new Error(
      "this file is not a valid .docx package (a .docx is a zip; a .doc from Word 97-2003 is not supported)",
    )
  }
}

export function readPart(entry: ZipEntry): string {
  const bytes = unpack(entry, MAX_PART_BYTES)
  // Text that cannot be decoded would come back changed where nobody has edited it.
  if (!isUtf8(bytes)) throw new Error(`${entry.name} is not written in UTF-8, so it cannot be read`)
  return bytes.toString("utf8")
}
