import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { ToolResult } from "../common/records/tools.ts"
import { startApp } from "./app.ts"

const agreement = readFileSync(new URL("../host/pdf/fixtures/agreement.pdf", import.meta.url))

test("the agent writes and edits Office and PDF files in the running application", async () => {
  const app = await startApp()
  writeFileSync(join(app.work, "agreement.pdf"), agreement)
  try {
    const run = async (name: string, args: Record<string, unknown>) => {
      const answer = await app.bridge<ToolResult>("invokeTool", name, args, app.work)
      assert.isTrue(answer.ok, answer.error)
      return JSON.parse(answer.result!)
    }
    const complete = async (name: string, args: Record<string, unknown>) => {
      const { check } = await run(name, args)
      assert.deepInclude(check, { complete: true })
      assert.isTrue(existsSync(join(app.work, String(args.path))))
      return check
    }
    await complete("write_docx", { path: "new/report.docx", title: "Report", markdown: "Sales grew in **May**." })
    const edits = [{ find: "May", replace: "June" }]
    const { tracked_revisions } = await complete("edit_docx", { path: "new/report.docx", edits, track_changes: true })
    assert.equal(tracked_revisions, 2)
    await complete("write_xlsx", { path: "sales.xlsx", sheets: [{ rows: [["Sum"], ["=1+1"]] }] })
    await complete("write_pptx", {
      path: "sales.pptx",
      slides: [{ title: "Sales", bullets: ["Up", { text: "12 %" }] }],
    })

    const redaction = { op: "redact", find: "Project Heron", all: true }
    const { redactionVerified } = await complete("edit_pdf", { path: "agreement.pdf", edits: [redaction] })
    assert.isTrue(redactionVerified)
  } finally {
    await app.close()
  }
})
