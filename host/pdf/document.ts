import {
  EncryptedPDFError,
  MissingPDFHeaderError,
  NumberParsingError,
  ParseSpeeds,
  PDFArray,
  type PDFContext,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFParsingError,
  PDFRawStream,
  PDFRef,
  PDFStream,
  UnexpectedObjectTypeError,
} from "@cantoo/pdf-lib"
import { messageOf } from "../../common/failure.ts"
import { readWholeStreams } from "./wholeStreams.ts"

readWholeStreams()

interface OpenOptions {
  /** Opens protected files too, if only to read them. Without their password, most show no more than their structure. */
  readonly ignoreEncryption?: boolean
}

/** A PDF whose objects can be read and changed. Throws one sentence that says what is wrong with it. */
export async function openPdf(bytes: Uint8Array, name: string, options: OpenOptions = {}): Promise<PDFDocument> {
  try {
    return await loadPdf(bytes, options)
  } catch (error) {
    const reason = (error instanceof EncryptedPDFError && (await openProtection(bytes))) || reasonOf(error)
    throw new Error(`Could not open ${name} as a PDF: ${reason}`, { cause: error })
  }
}

// What the owner of a protected file allows, as bits of one number.
const COMMENTS = 1 << 5
const ANSWERS = 1 << 8

/** What is so of a protected file that everybody can read; nothing for one that needs its password. */
async function openProtection(bytes: Uint8Array): Promise<string | undefined> {
  const readable = await PDFDocument.load(bytes, { password: "", updateMetadata: false }).catch(() => undefined)
  if (!readable) return undefined
  const { context } = await PDFDocument.load(bytes, { ignoreEncryption: true, updateMetadata: false })
  const allowed = context.lookup(context.trailerInfo.Encrypt, PDFDict).lookup(PDFName.of("P"))
  const mayBeFilled = allowed instanceof PDFNumber && (allowed.asNumber() & (COMMENTS | ANSWERS)) !== 0
  const byHand = mayBeFilled && readable.catalog.has(PDFName.of("AcroForm"))
  return `it is protected. It can be read without a password, but not changed or copied here.${byHand ? " The user can fill in its form by hand, in a PDF viewer." : ""}`
}

export async function loadPdf(bytes: Uint8Array, { ignoreEncryption = false }: OpenOptions = {}): Promise<PDFDocument> {
  const load = (password?: string) =>
    PDFDocument.load(bytes, {
      ignoreEncryption,
      updateMetadata: false,
      parseSpeed: ParseSpeeds.Fastest,
      preserveXFA: true,
      ...(password !== undefined && { password }),
    })
  // Many protected files may be read by anybody, and only not be changed: their password is empty.
  const document = ignoreEncryption ? await load("").catch(() => load()) : await load()
  forgetPackages(document.context)
  try {
    // A damaged file may only show it now.
    const pages = document.getPages()
    if (pages.length === 0) throw new Error("it has no pages")
    for (const { node } of pages)
      if (!node.getInheritableAttribute(PDFName.MediaBox)) node.set(PDFName.MediaBox, document.context.obj(USUAL_SIZE))
  } catch (error) {
    // They can be locked away too.
    throw document.isEncrypted ? new EncryptedPDFError() : error
  }
  return document
}

const packages = ["ObjStm", "XRef"].map((type) => PDFName.of(type))

/** The library keeps the streams that objects came packed in beside the objects themselves. */
function forgetPackages(context: PDFContext): void {
  for (const [ref, object] of context.enumerateIndirectObjects())
    if (object instanceof PDFRawStream && packages.some((type) => object.dict.lookup(PDFName.of("Type")) === type))
      context.delete(ref)
}

/** In which viewers show pages that don't tell theirs. */
const USUAL_SIZE = [0, 0, 612, 792]

export const isProtected = ({ isEncrypted, context }: PDFDocument): boolean => isEncrypted || context.isDecrypted

/** What the library did not expect in a file says nothing to anybody. */
export const isUnexpected = (error: unknown): boolean =>
  unexpected.some((kind) => error instanceof kind) && !(error instanceof MissingPDFHeaderError)
const unexpected = [TypeError, RangeError, UnexpectedObjectTypeError, PDFParsingError, NumberParsingError]

export function reasonOf(error: unknown): string {
  if (error instanceof EncryptedPDFError) return "it is protected by a password"
  if (isUnexpected(error)) return "it is damaged"
  return messageOf(error)
    .replace(/^Failed to parse PDF document \([^)]*\): /, "")
    .split("\n")[0]!
}

/** The file anew, with all that the document still refers to and nothing else. */
export async function savePdf(document: PDFDocument): Promise<Uint8Array> {
  await document.flush()
  dropUnreachable(document.context)
  return copyPdf(document)
}

/** The document as it is now, for a look at it. What is not in use yet stays in the document itself. */
export const copyPdf = (document: PDFDocument): Promise<Uint8Array> =>
  document.save({ updateFieldAppearances: false, objectsPerTick: Number.POSITIVE_INFINITY })

/** Deleted pages and replaced texts would stay in the file otherwise. */
function dropUnreachable(context: PDFContext): void {
  const reached = new Set<PDFRef>()
  const open: (PDFObject | undefined)[] = Object.values(context.trailerInfo)
  while (open.length > 0) {
    const object = open.pop()
    if (object instanceof PDFRef) {
      if (reached.has(object)) continue
      reached.add(object)
      open.push(context.lookup(object))
    } else for (const child of childrenOf(object)) open.push(child)
  }
  for (const [ref] of context.enumerateIndirectObjects()) if (!reached.has(ref)) context.delete(ref)
}

export function childrenOf(object: PDFObject | undefined): PDFObject[] {
  if (object instanceof PDFDict) return object.values()
  if (object instanceof PDFArray) return object.asArray()
  return object instanceof PDFStream ? object.dict.values() : []
}
