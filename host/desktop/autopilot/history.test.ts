import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, onTestFinished, test } from "vitest"
import { createHistory } from "./history.ts"

test("a long history says that it shows only its newest lines", () => {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-history-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const history = createHistory(() => join(folder, "history.json"))
  for (let run = 1; run <= 4; run++) history.write({ kind: "task", text: `Run ${run} ${"moved a file. ".repeat(260)}` })
  assert.lengthOf(history.recent(), 4)
  history.write({ kind: "task", text: "Run 5 moved a long list of files".repeat(40) })
  assert.equal(history.recent()[0], "(1 earlier line not shown)")
  assert.include(history.recent().at(-1), "Run 5")
})
