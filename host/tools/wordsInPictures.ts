import type { FileHandle } from "node:fs/promises"
import type { EditedFacts } from "../pdf/redact/verify.ts"
import { Wordings } from "../pdf/redact/wordings.ts"
import { ACCENTED, knowsLetters, PictureReader } from "./documents/ocr.ts"
import { MAX_OCR_PAGES, OCR_SCALE, type PdfCalls } from "./pdfRead.ts"

/** Beside black boxes, shorter words can be found by chance. */
const MIN_LENGTH = 4

/**
 * In scans, and in pages that were redacted before, no search finds words, but everybody can read them. So they are read
 * by OCR. Adds the redacted words that they show to what is known of an edit, and the pages that nobody read.
 */
export async function withWordsInPictures(
  thread: PdfCalls,
  file: FileHandle,
  facts: EditedFacts,
): Promise<EditedFacts> {
  const { redactedStrings = [], redactedPages = [], visibleStrings = [] } = facts
  if (redactedStrings.length === 0) return facts
  const pictures = await thread.call("picturePages", [file.fd])
  // What was redacted just now is known to be covered, so the others come first.
  const others = pictures.filter((page) => !redactedPages.includes(page))
  const visible = new Set(visibleStrings)
  const unreadPages: number[] = others.slice(MAX_OCR_PAGES)
  await using reader = new PictureReader()
  await using accented = new PictureReader(ACCENTED)
  const readers = redactedStrings.some((wording) => /[^\0-\x7f]/.test(wording)) ? [reader, accented] : [reader]
  for (const page of [...others, ...redactedPages].slice(0, MAX_OCR_PAGES)) {
    const text = await thread
      .call("drawPage", [file.fd, page, OCR_SCALE])
      .then((picture) => Promise.all(readers.map((one) => one.read(picture))))
      .then((readings) => readings.join("\n"))
      .catch(() => undefined)
    for (const wording of redactedStrings)
      if (text && (wording.length >= MIN_LENGTH || others.includes(page)) && shows(text, wording)) visible.add(wording)
    const isRead = text?.trim() === "" || (text !== undefined && redactedStrings.every(knowsLetters))
    if (!isRead && others.includes(page)) unreadPages.push(page)
  }
  return { ...facts, visibleStrings: [...visible], unreadPages: unreadPages.sort((a, b) => a - b) }
}

/** Accents are often missed. */
const withoutAccents = (text: string): string => text.normalize("NFD").replace(/\p{M}/gu, "")

function shows(text: string, wording: string): boolean {
  const plain = withoutAccents(text)
  const wanted = new Wordings([withoutAccents(wording)])
  return [plain, plain.replace(/-\s*\n\s*/g, "")].some((reading) => wanted.in(reading).length > 0)
}
