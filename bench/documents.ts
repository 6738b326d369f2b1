import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib"
import type { App } from "../test/app.ts"

const PAGES = 500
const PARAGRAPHS = 8
const SENTENCE =
  "The party shall deliver the goods in time and pay damages when they are late, unless the law says otherwise. "

export interface DocumentTimes {
  /** Changing one sentence of a Word file of 500 pages. */
  readonly wordEdit: number
  /** Marking 100 phrases in a PDF of 500 pages. */
  readonly pdfMarks: number
  /** Small requests to the host meanwhile. */
  readonly requests: readonly number[]
}

export async function documentTimes(app: App): Promise<DocumentTimes> {
  const pages = Array.from({ length: PAGES }, (_, page) => `Clause ${page} stands here.`)
  const markdown = pages.map((clause) => `# ${clause}\n\n${`${SENTENCE.repeat(4)}\n\n`.repeat(PARAGRAPHS)}`).join("")
  const written = await run(app, "write_docx", { path: "long.docx", markdown })
  writeFileSync(join(app.work, "long.pdf"), await longPdf(pages))

  const word = [{ find: "Clause 250 stands", replace: "Clause 250 is" }]
  const marks = Array.from({ length: 100 }, (_, index) => ({ op: "highlight", find: `Clause ${index * 5} stands` }))
  const wordEdit = await run(app, "edit_docx", { path: "long.docx", edits: word, track_changes: true })
  const pdfMarks = await run(app, "edit_pdf", { path: "long.pdf", edits: marks })
  const requests = [written, wordEdit, pdfMarks].flatMap((call) => call.requests)
  return { wordEdit: wordEdit.time, pdfMarks: pdfMarks.time, requests }
}

async function longPdf(pages: readonly string[]): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.TimesRoman)
  for (const clause of pages) {
    const text = `${clause}\n${`${SENTENCE}\n`.repeat(PARAGRAPHS * 4)}`
    document.addPage().drawText(text, { x: 40, y: 800, size: 10, font, lineHeight: 13 })
  }
  return document.save()
}

const run = (app: App, name: string, args: Record<string, unknown>): Promise<{ time: number; requests: number[] }> =>
  app.page(`(async () => {
    const start = performance.now()
    let time = 0
    const call = pmr.invokeTool(${JSON.stringify(name)}, ${JSON.stringify(args)}, ${JSON.stringify(app.work)}).then((answer) => {
      if (!answer.ok) throw new Error(answer.error)
      time = performance.now() - start
    })
    const requests = []
    while (!time) {
      const asked = performance.now()
      await Promise.race([pmr.appProfile(), call.then(() => {})])
      requests.push(performance.now() - asked)
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
    return { time, requests }
  })()`)
