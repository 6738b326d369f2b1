import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, test } from "vitest"
import { Presence } from "./presence.ts"

test("what a window does is its own while it lives, and what waited there is handed on once", () => {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  // It has crashed, and another program has got its number since.
  const crashed = { growing: ["cut"], waiting: { chat: "First" } }
  writeFileSync(join(folder, `${process.ppid}-crashed.json`), JSON.stringify(crashed))
  const [one, other] = [new Presence(folder), new Presence(folder)]
  one.noteGrowing("answer")
  one.noteWaiting({ chat: "Second" })
  assert.deepEqual(other.growingElsewhere(), ["answer"])
  assert.deepEqual(other.beginAnew(), { chat: "First" })
  other.noteWaiting({})

  one.end()
  assert.isTrue(other.hasBecomeAlone())
  const next = new Presence(folder)
  assert.deepEqual(next.beginAnew(), { chat: "Second" })
  assert.deepEqual(new Presence(folder).beginAnew(), {})
  rmSync(folder, { recursive: true })
})
