import {
  IncrementalDocumentSnapshot,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
} from "@cantoo/pdf-lib"
import { isProtected, loadPdf } from "../document.ts"
import { textOf } from "../redact/writtenTexts.ts"
import { containersOf } from "../references.ts"
import { areFound, kindAt } from "./crossReference.ts"
import type { PdfEditOp } from "./operation.ts"

const name = PDFName.of

/**
 * The signatures of a file that still hold. What is signed are the bytes around the signature's own place, so one in a
 * file that was written anew no longer stands where it says.
 */
export function signaturesIn(document: PDFDocument, bytes: Uint8Array): readonly PDFDict[] {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  return containersOf(document.context).filter((one): one is PDFDict => {
    if (!(one instanceof PDFDict)) return false
    const [range, contents] = [one.lookup(name("ByteRange")), one.lookup(name("Contents"))]
    if (!(range instanceof PDFArray && contents instanceof PDFHexString)) return false
    const [, start = 0, end = 0] = range
      .asArray()
      .map((number) => (number instanceof PDFNumber ? number.asNumber() : 0))
    return file.toString("latin1", start, end) === contents.toString()
  })
}

const marks = new Set(["highlight", "underline", "strikeout", "strikethrough", "note", "comment"])

/** Whether signatures stay valid when these edits are added behind what is signed. */
export function canBeAdded(
  document: PDFDocument,
  signatures: readonly PDFDict[],
  edits: readonly PdfEditOp[],
): boolean {
  const rules = signatures.flatMap(rulesOf)
  return (
    !isProtected(document) &&
    edits.every(({ op = "", field = "" }) => {
      const kind = op.trim().toLowerCase()
      if (kind === "set_field") return rules.every((rule) => rule.allowed > 1 && !rule.locks(field))
      return marks.has(kind) && rules.every((rule) => rule.allowed > 2)
    })
  )
}

interface Rule {
  /** 1: nothing. 2: answers in the form. 3: comments too. */
  readonly allowed: number
  locks(field: string): boolean
}

/** What whoever signed has allowed afterwards. Without a word on it both are. */
function rulesOf(signature: PDFDict): Rule[] {
  const references = signature.lookup(name("Reference"))
  if (!(references instanceof PDFArray)) return []
  return references.asArray().flatMap((_, index) => {
    const reference = references.lookup(index)
    const rule = reference instanceof PDFDict ? reference.lookup(name("TransformParams")) : undefined
    if (!(reference instanceof PDFDict && rule instanceof PDFDict)) return []
    const method = reference.lookup(name("TransformMethod"))
    const allowed = rule.lookup(name("P"))
    if (method === name("DocMDP"))
      return { allowed: allowed instanceof PDFNumber ? allowed.asNumber() : 2, locks: () => false }
    if (method !== name("FieldMDP")) return []
    const [action, list] = [rule.lookup(name("Action")), rule.lookup(name("Fields"))]
    const fields = list instanceof PDFArray ? list.asArray().map((_, at) => textOf(list.lookup(at))) : []
    return {
      allowed: 3,
      locks: (field) => action === name("All") || fields.includes(field) === (action === name("Include")),
    }
  })
}

/**
 * The file as it was, to the byte, and behind it what is new or other in the document; nothing when other programs would
 * not find that there.
 */
export async function appendChanges(bytes: Uint8Array, document: PDFDocument): Promise<Uint8Array | undefined> {
  await document.flush()
  const { context } = document
  const { context: before } = await loadPdf(bytes)
  const changed = new Set(
    context
      .enumerateIndirectObjects()
      .filter(([ref, object]) => !isSame(object, before.lookup(ref)))
      .map(([ref]) => ref.objectNumber),
  )
  // The library leaves the last object out of the file's size when that is not among them.
  if (!changed.has(context.largestObjectNumber)) changed.add(context.register(context.obj({})).objectNumber)
  const { pdfSize, prevStartXRef } = context.pdfFileDetails
  const kind = kindAt(Buffer.from(bytes), prevStartXRef)
  if (!kind) return undefined
  // What has a higher number is written too: the library packs objects into new ones.
  const last = context.largestObjectNumber
  const snapshot = new IncrementalDocumentSnapshot(last, changed, pdfSize, prevStartXRef, context)
  const added = await document.saveIncremental(snapshot, { useObjectStreams: kind === "stream" })
  const file = Buffer.concat([bytes, added])
  return areFound(file, changed) ? file : undefined
}

function isSame(one: PDFObject, other: PDFObject | undefined): boolean {
  return other !== undefined && written(one).equals(written(other))
}

function written(object: PDFObject): Buffer {
  const bytes = Buffer.alloc(object.sizeInBytes())
  object.copyBytesInto(bytes, 0)
  return bytes
}
