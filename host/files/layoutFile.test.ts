import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, test } from "vitest"
import { createLayoutFile } from "./layoutFile.ts"

test("a window that writes the layout leaves what another one has changed in it", () => {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  const open = () => createLayoutFile(join(folder, "layout.json"), join(folder, "lock"))
  const first = { settings: { accent: "blue", sounds: true }, account: { id: "ada" }, ui: { width: 1 } }
  open().set(first)
  const [one, other] = [open(), open()]
  for (const window of [one, other]) assert.deepEqual(window.get(), first)
  one.set({ ...first, settings: { accent: "red", sounds: true }, account: null })
  other.set({ ...first, ui: { width: 2 } })
  other.set({ ...first, ui: { width: 3 } })
  assert.deepEqual(open().get(), { settings: { accent: "red", sounds: true }, account: null, ui: { width: 3 } })
  rmSync(folder, { recursive: true })
})
