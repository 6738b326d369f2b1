import { availableParallelism } from "node:os"
import type { ReadManyPages } from "./text/textSource.ts"
import type { PdfThread } from "./thread.ts"
import { newPdfThread } from "./thread.ts"

const MAX_THREADS = 4
const threads: PdfThread[] = []

/** Reads the texts of many pages in several threads at once. They end by themselves when they are idle. */
export const readTogether: ReadManyPages = async (file, pages) => {
  const count = Math.max(1, Math.min(MAX_THREADS, availableParallelism() - 1))
  while (threads.length < count) threads.push(newPdfThread())
  const share = Math.ceil(pages.length / count)
  const shares = Array.from({ length: count }, (_, index) => pages.slice(index * share, (index + 1) * share))
  const runs = await Promise.all(
    shares.map((own, index) => (own.length > 0 ? threads[index]!.call("readRunsOf", [file, own]) : [])),
  )
  return runs.flat()
}
