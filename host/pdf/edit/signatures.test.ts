import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { PDFHexString } from "@cantoo/pdf-lib"
import { afterAll, assert, test } from "vitest"
import { signedAgreement } from "../fixtures/signedAgreement.ts"
import { pdfTasks } from "../pdfTasks.ts"
import type { PdfEditOp } from "./operation.ts"

const root = mkdtempSync(join(tmpdir(), "pelmora-test-"))
afterAll(() => rmSync(root, { recursive: true }))

async function edit(bytes: Uint8Array, edits: readonly PdfEditOp[]) {
  const path = join(root, "file.pdf")
  writeFileSync(path, bytes)
  const file = openSync(path, "r")
  try {
    return await pdfTasks.editPdf(file, "file.pdf", edits, {})
  } finally {
    closeSync(file)
  }
}

const mark = { op: "Highlight", find: "Harbour Office" }
const answer = { op: "set_field", field: "client", value: "Ana" }
const rewording = { op: "replace_text", find: "Harbour Office", with: "Port" }
const after = (P: number) => [{ TransformMethod: "DocMDP", TransformParams: { P } }]
const locked = (Action: string, ...names: string[]) => [
  {
    TransformMethod: "FieldMDP",
    TransformParams: { Action, Fields: names.map((name) => PDFHexString.fromText(name)) },
  },
]

const cases: [string, readonly object[], PdfEditOp[], boolean][] = [
  ["marks and answers", [], [mark, answer], true],
  ["other words", [], [answer, rewording], false],
  ["marks where comments are allowed", after(3), [mark], true],
  ["marks where only answers are allowed", after(2), [mark], false],
  ["answers where they are allowed", after(2), [answer], true],
  ["answers where nothing is allowed", after(1), [answer], false],
  ["a locked answer", locked("Include", "client"), [answer], false],
  ["an answer that was left open", locked("Exclude", "client"), [answer], true],
]
test.each(cases)("a signature and %s", async (_name, rules, edits, isKept) => {
  const before = await signedAgreement(rules)
  const { document, losesSignature } = await edit(before, edits)
  assert.equal(losesSignature, !isKept)
  assert.equal(before.equals(document.subarray(0, before.length)), isKept)
  // What was written anew is no longer signed, so it is simply edited from then on.
  assert.equal((await edit(document, [{ op: "rotate_pages", degrees: 90 }])).losesSignature, isKept)
})

test.each([
  ["a table", false],
  ["streams", true],
])("what is added behind a signature is found by %s", async (_name, useObjectStreams) => {
  let file = await signedAgreement([], useObjectStreams)
  const tick = { op: "set_field", field: "agreed", value: true }
  // To take it out again brings no new object.
  for (const one of [mark, answer, tick, { ...tick, value: false }]) {
    const edited = await edit(file, [one])
    assert.isFalse(edited.losesSignature)
    file = Buffer.from(edited.document)
  }
  // Beyond the size that a file tells, programs take its objects for missing.
  const sizes = [...file.toString("latin1").matchAll(/\/Size (\d+)/g)].map(([, size]) => Number(size))
  assert.deepEqual(
    sizes,
    sizes.toSorted((a, b) => a - b),
  )
})
