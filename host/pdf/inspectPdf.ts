import { EncryptedPDFError, type PDFField, type PDFPage } from "@cantoo/pdf-lib"
import { isProtected, openPdf } from "./document.ts"
import { fieldValue } from "./fieldValues.ts"
import { parsePages } from "./pageRange.ts"
import type { TextSource } from "./text/textSource.ts"

export interface PdfInspection {
  readonly file: string
  readonly pageCount: number
  readonly encrypted: boolean
  readonly pages: readonly InspectedPage[]
  readonly fields: readonly InspectedField[]
  readonly formNote?: string
}

interface InspectedPage {
  readonly page: number
  /** In points. */
  readonly width: number
  readonly height: number
  readonly rotation: number
  readonly chars: number
  readonly sample?: string
  readonly note?: string
  readonly annotations: number
}

interface InspectedField {
  readonly name: string
  readonly type: string
  readonly value?: string | boolean | string[]
}

const SAMPLE_LENGTH = 140
const CLOSED = "this PDF is protected by a password, without which nobody can tell its pages or its form"

/** What a PDF is made of: its pages, with those that have no text, and its form. */
export async function inspectPdf(
  bytes: Uint8Array,
  texts: TextSource,
  name: string,
  pages?: string,
): Promise<PdfInspection> {
  const document = await openPdf(bytes, name, { ignoreEncryption: true }).catch((error: Error) => {
    if (error.cause instanceof EncryptedPDFError) return undefined
    throw error
  })
  if (!document) return { file: name, pageCount: 0, encrypted: true, pages: [], fields: [], formNote: CLOSED }
  const count = document.getPageCount()
  const wanted = parsePages(pages, count)
  // A protected file has pages whose texts can't be read.
  const layers = await texts.layersOf(wanted).catch(() => [])
  const fields = readForm(() => document.getForm().getFields().map(inspectField)) ?? []
  return {
    file: name,
    pageCount: count,
    encrypted: isProtected(document),
    pages: wanted.map((number, index) =>
      inspectPage(document.getPage(number - 1), number, layers[index]?.normRaw.trimEnd() ?? ""),
    ),
    fields,
    ...(fields.length === 0 && { formNote: "this PDF has no fillable form fields" }),
  }
}

function inspectPage(page: PDFPage, number: number, text: string): InspectedPage {
  return {
    page: number,
    width: Math.round(page.getWidth()),
    height: Math.round(page.getHeight()),
    rotation: page.getRotation().angle,
    chars: text.length,
    ...(text ? { sample: text.slice(0, SAMPLE_LENGTH) } : { note: "no text layer — this page is a scan or an image" }),
    annotations: annotationCount(page),
  }
}

export const annotationCount = (page: PDFPage): number => readForm(() => page.node.Annots()?.size()) ?? 0

function inspectField(field: PDFField): InspectedField {
  const type = field.constructor.name.replace(/^PDF/, "") || "Field"
  const value = readForm(() => fieldValue(field))
  return { name: field.getName(), type, ...(value !== undefined && { value }) }
}

/** Nothing for what a damaged file does not tell. */
function readForm<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
