import { isUtf8 } from "node:buffer"
import { type Relation, relationsIn, relationsPartOf } from "../relations.ts"
import { pack, readZip, unpack, writeZip, type ZipEntry } from "../zip.ts"
import { withUsualPrefixes } from "./prefixes.ts"

/** How the part that holds the text is called, unless the package names another one. */
const DOC_PART = "word/document.xml"

/** Parts with text of their own, which is read but has no paragraph numbers. */
const BESIDE_BODY = ["header", "footer", "footnotes", "endnotes"]

const KINDS_PART = "[Content_Types].xml"
const TEMPLATE = "wordprocessingml.template.main+xml"
const DOCUMENT = "wordprocessingml.document.main+xml"

const MAX_PART_BYTES = 100_000_000
const PROTECTED = Buffer.from("EncryptedPackage", "utf16le")

export interface WordPackage {
  readonly entries: readonly ZipEntry[]
  /** The name of the part that holds the text of the document. */
  readonly main: string
  /** The text of that part. */
  readonly xml: string
}

/** The parts of a package as texts, while some of them are edited. */
export class PackageTexts {
  readonly main: string
  readonly #entries: readonly ZipEntry[]
  readonly #relations: readonly Relation[]
  readonly #changed = new Map<string, string>()

  constructor({ entries, main }: WordPackage) {
    this.main = main
    this.#entries = entries
    this.#relations = relationsIn(this.read(relationsPartOf(main)), main)
  }

  get names(): readonly string[] {
    return this.#entries.map(({ name }) => name)
  }

  /** The parts of these kinds that belong to the document, such as "styles", by their names. */
  related(...kinds: readonly string[]): readonly string[] {
    const isNamed = this.#relations.some(({ kind }) => kinds.includes(kind))
    const usual = new RegExp(`^word/(?:${kinds.join("|")})\\d*\\.xml$`)
    return this.names.filter((name) =>
      isNamed ? this.#relations.some(({ kind, target }) => target === name && kinds.includes(kind)) : usual.test(name),
    )
  }

  /** Headers, footers and notes. */
  get besideBody(): readonly string[] {
    return this.related(...BESIDE_BODY)
  }

  /** The text of the only part of its kind; "" when there is none. */
  readRelated(kind: string): string {
    return this.read(this.related(kind)[0] ?? "")
  }

  /** As its kind stands in the file. Programs open a template as a new document without a name. */
  get isTemplate(): boolean {
    return this.read(KINDS_PART).includes(TEMPLATE)
  }

  /** "" for a part that isn't there. */
  read(name: string): string {
    const entry = this.#entries.find((one) => one.name === name)
    return this.#changed.get(name) ?? (entry ? readPart(entry) : "")
  }

  write(name: string, xml: string): void {
    this.#changed.set(name, xml)
  }

  /** The new package, which is a document. What wasn't changed stays as it is, to the byte. */
  pack(): Buffer {
    if (this.isTemplate) this.write(KINDS_PART, this.read(KINDS_PART).replace(TEMPLATE, DOCUMENT))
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
  const readNamed = (name: string): string => {
    const entry = entries.find((one) => one.name === name)
    return entry ? readPart(entry) : ""
  }
  const named = relationsIn(readNamed(relationsPartOf("")), "").find(({ kind }) => kind === "officeDocument")?.target
  if (named && named !== DOC_PART) {
    const xml = readNamed(named)
    if (/<w:document[\s>]/.test(xml)) return { entries, main: named, xml }
  }
  const part = entries.find(({ name }) => name === DOC_PART)
  if (!part) throw new Error("this .docx has no word/document.xml — it is not a Word document package")
  return { entries, main: DOC_PART, xml: readPart(part) }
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

function readPart(entry: ZipEntry): string {
  const bytes = unpack(entry, MAX_PART_BYTES)
  // Text that cannot be decoded would come back changed where nobody has edited it.
  if (!isUtf8(bytes)) throw new Error(`${entry.name} is not written in UTF-8, so it cannot be read`)
  return withUsualPrefixes(bytes.toString("utf8"))
}
