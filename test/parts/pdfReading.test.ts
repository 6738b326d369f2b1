import { closeSync, openSync } from "node:fs"
import { assert, onTestFinished, test } from "vitest"
import { pdfTasks } from "../../host/pdf/pdfTasks.ts"
import { documentsOf } from "../../tools/judgeReading/documents.mjs"
import { judge } from "../../tools/judgeReading/judge.mjs"

// A few of the files that tools/judgeReading.mjs makes. All of them has to be right.
test.each([
  ["browser", "careers-en-1"],
  ["browser", "contracts-de-2"],
  ["calc", "cashbooks-en-1"],
  ["calc", "invoices-de-1"],
  ["report", "statements-en-2"],
  ["writer", "statements-he-1"],
])("what %s made of %s is read as it is seen", async (program, name) => {
  const file = openSync(new URL(`pdfReading/${program}-${name}.pdf`, import.meta.url), "r")
  onTestFinished(() => closeSync(file))
  const { pages } = await pdfTasks.readPages(file, undefined, true)
  const known = documentsOf(name.split("-")[0]!).find((one) => one.name === name)!
  const judged = judge(known, pages.map(({ text }) => text).join("\n"))
  assert.isAbove(judged.length, 5)
  assert.deepEqual(
    judged.filter(({ isRight }) => !isRight),
    [],
  )
})
