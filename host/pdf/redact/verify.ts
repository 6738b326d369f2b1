import type { DocumentCheck } from "../../../common/records/tools.ts"
import { loadPdf, reasonOf } from "../document.ts"
import { listed } from "../edit/operation.ts"
import { annotationCount } from "../inspectPdf.ts"
import { readingsOfGlyphs } from "../text/glyphs.ts"
import type { TextSource } from "../text/textSource.ts"
import { searchFile } from "./searchFile.ts"
import { Wordings } from "./wordings.ts"

/** What a call has done that has to be checked in the finished file. */
export interface EditedFacts {
  readonly redactedStrings?: readonly string[]
  readonly replacedStrings?: readonly string[]
  /** Those of them that must be gone from the file like redacted ones. */
  readonly removedStrings?: readonly string[]
  /** Replaced wordings that pictures of pages still show. */
  readonly keptStrings?: readonly string[]
  readonly redactedPages?: readonly number[]
  /** Redacted wordings that pictures of pages still show. */
  readonly visibleStrings?: readonly string[]
  /** Other pages that are pictures, in which nobody could look for the redacted wordings. */
  readonly unreadPages?: readonly number[]
}

const STILL_THERE =
  "The page now READS correctly, but the wording underneath is still in the file and will come out of a copy-paste or a text search. If it must actually be gone, re-run that edit with remove_original: true, or use redact."

/** What really is in a PDF, and whether words that should be gone can still be found in it by any means. */
export async function verify(bytes: Uint8Array, texts: TextSource, facts: EditedFacts = {}): Promise<DocumentCheck> {
  const {
    redactedStrings = [],
    replacedStrings = [],
    removedStrings = [],
    keptStrings = [],
    redactedPages = [],
    visibleStrings = [],
    unreadPages = [],
  } = facts
  let pages: number
  let annotations: number
  try {
    const document = await loadPdf(bytes, { ignoreEncryption: true })
    pages = document.getPageCount()
    annotations = document.getPages().reduce((count, page) => count + annotationCount(page), 0)
  } catch (error) {
    return { complete: false, warnings: [`the file could not be re-opened as a PDF: ${reasonOf(error)}`] }
  }

  const warnings: string[] = []
  let left: Set<string> | undefined
  let replaced: string[] = []
  if (redactedStrings.length + replacedStrings.length > 0)
    try {
      const numbers = Array.from({ length: pages }, (_, index) => index + 1)
      const layers = await texts.layersOf(numbers)
      if (!layers.every((layer) => layer.isReadable)) throw new Error("A page can't be read.")
      const readings = layers.flatMap((layer) => layer.readings.map(({ text }) => text))
      // A phrase can go on over the end of a page.
      readings.push(layers.map((layer) => layer.readings[0]!.text).join(""))
      // The rasteriser is a second reader, with its own idea of where words end. It also reads what is cropped away.
      for (const number of redactedStrings.length > 0 ? numbers : []) {
        using glyphs = await texts.glyphsOf(number)
        readings.push(...readingsOfGlyphs(glyphs).map(({ text }) => text))
      }
      replaced = [...new Set([...keptStrings, ...new Wordings(replacedStrings).inFolded(readings)])]
      const redacted = new Wordings(redactedStrings)
      const elsewhere = redactedStrings.length > 0 ? await searchFile(bytes, redacted) : []
      left = new Set([...visibleStrings, ...redacted.inFolded(readings), ...elsewhere])
    } catch {
      warnings.push("the result could not be verified by re-reading the file")
    }
  if (left && left.size > 0) {
    const words = [...left].map((wording) => JSON.stringify(wording.slice(0, 40))).join(", ")
    warnings.push(`REDACTION FAILED — this text is still readable in the file: ${words}. Do not send this document.`)
  }
  if (unreadPages.length > 0)
    warnings.push(
      `Nobody could look for the redacted words on these pages, which are pictures: ${listed(unreadPages)}. Look at them before you send this document.`,
    )
  const isVerified =
    left?.size === 0 && unreadPages.length === 0 && !removedStrings.some((wording) => replaced.includes(wording))
  return {
    complete: warnings.length === 0,
    pages,
    annotations,
    ...(redactedPages.length > 0 && { redactedPages, redactionVerified: isVerified }),
    ...(replaced.length > 0 && {
      originalTextStillInFile: replaced.map((wording) => wording.slice(0, 60)),
      originalTextNote: STILL_THERE,
    }),
    ...(warnings.length > 0 && { warnings }),
  }
}
