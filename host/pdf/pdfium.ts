import { PDFiumLibrary } from "@hyzyla/pdfium"

let loading: Promise<PDFiumLibrary> | undefined

/** What draws pages as pictures. It is loaded once, on first use. */
export function loadPdfium(): Promise<PDFiumLibrary> {
  loading ??= PDFiumLibrary.init()
  return loading
}
