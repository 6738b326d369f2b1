import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, onTestFinished, test } from "vitest"
import { createHistory } from "./history.ts"

test("a long history says that it shows only its newest lines", () => {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-history-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const history = createHistory(() => join(folder, "history.json"))
  for (let run = 1; run <= 100; run++) history.write({ kind: "task", text: `Run ${run} ${"moved a file. ".repeat(9)}` })
  assert.lengthOf(history.recent(), 100)
  history.write({ kind: "task", text: `Run 101 says: ${"a whole page ".repeat(9000)}` })
  const [first, ...lines] = history.recent()
  assert.match(first!, /^\(\d+ earlier lines not shown\)$/)
  assert.match(lines.at(-1)!, /Run 101 says: .*characters are left out here/s)
  assert.isAbove(lines.length, 50)
})
