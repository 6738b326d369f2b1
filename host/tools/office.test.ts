import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Document, Packer, Paragraph } from "docx"
import { afterAll, assert, expect, test } from "vitest"
import { editDocx } from "../office/word/editDocx.ts"
import { inspectDocx } from "../office/word/inspectDocx.ts"
import { readDocx } from "../office/word/readDocx.ts"
import { type OfficeThread, officeToolsWith } from "./office.ts"
import type { HostTool } from "./tool.ts"
import { WorkingFolder } from "./workingFolder.ts"

const root = mkdtempSync(join(tmpdir(), "pelmora-test-"))
afterAll(() => rmSync(root, { recursive: true }))

const tasks: Record<string, (...args: never[]) => unknown> = { editDocx, inspectDocx, readDocx }
const call = async (task: string, args: unknown[]) => tasks[task]!(...(args as never[]))
const tools = officeToolsWith({ call: call as OfficeThread["call"] })
const run = async (tool: HostTool, args: Record<string, unknown>) =>
  String(await tool.run(args, { folder: new WorkingFolder(root, false), meta: {} }))

test("a Word file is read by paragraphs, and edited in place with a check of the result", async () => {
  const document = new Document({ sections: [{ children: [new Paragraph("Pay in May."), new Paragraph("Thanks.")] }] })
  writeFileSync(join(root, "terms.docx"), await Packer.toBuffer(document))

  const edited = JSON.parse(
    await run(tools.editDocx, { path: "terms.docx", edits: [{ find: "May", replace: "June" }], track_changes: true }),
  )
  assert.deepEqual(Object.keys(edited), ["ok", "path", "bytes", "applied", "check"])
  assert.deepInclude(edited.check, { complete: true, tracked_revisions: 2 })
  assert.match(await run(tools.readDocx, { path: "terms.docx" }), /^0\t.*Pay in June\.$/m)

  await expect(run(tools.readDocx, { path: "none.docx" })).rejects.toThrow("Word document not found: none.docx")
  await expect(run(tools.editDocx, { path: "a.txt", edits: [] })).rejects.toThrow(
    'edit_docx needs a `path` ending in .docx (got "a.txt").',
  )
})
