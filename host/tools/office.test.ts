import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Document, Packer, Paragraph } from "docx"
import { afterAll, assert, expect, test } from "vitest"
import { WorkingFolder } from "../files/workingFolder.ts"
import { officeTasks } from "../office/officeTasks.ts"
import { type OfficeCalls, officeToolsWith } from "./office.ts"

const root = mkdtempSync(join(tmpdir(), "pelmora-test-"))
afterAll(() => rmSync(root, { recursive: true }))

// The real thread only runs these functions elsewhere.
const tasks: Record<string, (...args: never[]) => unknown> = officeTasks
const call = async (task: string, args: unknown[]) => tasks[task]!(...(args as never[]))
const tools = new Map(
  officeToolsWith({ call: call as OfficeCalls["call"] }).map((tool) => [tool.schema.function.name, tool]),
)
const run = async (name: string, args: Record<string, unknown>) =>
  String(await tools.get(name)!.run(args, { folder: new WorkingFolder(root, false), meta: {}, secrets: () => [] }))

test("a Word file is read by paragraphs, and edited in place with a check of the result", async () => {
  const document = new Document({ sections: [{ children: [new Paragraph("Pay in May."), new Paragraph("Thanks.")] }] })
  writeFileSync(join(root, "terms.docx"), await Packer.toBuffer(document))

  const edited = JSON.parse(
    await run("edit_docx", { path: "terms.docx", edits: [{ find: "May", replace: "June" }], track_changes: true }),
  )
  assert.deepEqual(Object.keys(edited), ["ok", "path", "bytes", "applied", "check"])
  assert.deepInclude(edited.check, { complete: true, tracked_revisions: 2 })
  assert.match(await run("read_docx", { path: "terms.docx" }), /^0\t.*Pay in June\.$/m)

  await expect(run("read_docx", { path: "none.docx" })).rejects.toThrow("Word document not found: none.docx")
  await expect(run("edit_docx", { path: "a.txt", edits: [] })).rejects.toThrow(
    'edit_docx needs a `path` ending in .docx (got "a.txt").',
  )
})
