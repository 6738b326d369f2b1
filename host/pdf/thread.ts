/**
 * Reading and drawing PDF files. The work blocks its thread, so it is done in one of its own: `newPdfThread().call(…)`
 * runs what pdfTasks.ts offers. An area keeps its thread, which ends by itself when it is idle.
 */
import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import type { PdfTasks } from "./pdfTasks.ts"

export type PdfThread = WorkerThread<PdfTasks>

export const newPdfThread = (): PdfThread => new WorkerThread<PdfTasks>(shippedFile("pdfWorker.js"))
