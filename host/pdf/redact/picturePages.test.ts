import { mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { PDFDocument } from "@cantoo/pdf-lib"
import { assert, onTestFinished, test } from "vitest"
import { pdfTasks } from "../pdfTasks.ts"

const fixture = (name: string) => readFileSync(new URL(`../fixtures/${name}.pdf`, import.meta.url))

test("a page that is drawn as a whole is a picture as far as there are pictures in it", async () => {
  const document = await PDFDocument.create()
  const [text] = await document.embedPdf(fixture("agreement"))
  const [scan] = await document.embedPdf(fixture("scan"))
  // A page of text, a scan, and two texts with the same small picture.
  document.addPage([600, 800]).drawPage(text!, { width: 600, height: 800 })
  document.addPage([600, 800]).drawPage(scan!, { width: 600, height: 800 })
  const page = document.addPage([600, 800])
  page.drawPage(text!, { width: 600, height: 800 })
  page.drawPage(scan!, { x: 400, y: 700, width: 60, height: 80 })
  document.addPage([600, 800]).drawPage(text!, { width: 600, height: 800 })
  document.getPage(3).drawPage(scan!, { x: 100, y: 700, width: 60, height: 80 })

  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, "drawn.pdf"), await document.save())
  const { pages, small } = await pdfTasks.picturePages(openSync(join(folder, "drawn.pdf"), "r"))
  assert.deepEqual(pages, [{ page: 2, isWhole: true }])
  assert.deepEqual(
    small.map(({ pages, box }) => [pages, box.map(Math.round)]),
    [
      [
        [3, 4],
        [400, 700, 460, 780],
      ],
    ],
  )
})
