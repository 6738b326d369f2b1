import { assert, test } from "vitest"
import type { MemoryNote } from "../../common/records/memory.ts"
import { notesLeftBehind } from "./notesLeftBehind.ts"

test("whoever deletes a project hears how many notes only its chats use", () => {
  const notes = ["p1", "global", "p2", "p1"].map((scope) => ({ scope }) as MemoryNote)
  assert.match(notesLeftBehind(notes, "p1"), /^Its memory notes \(2\) stay/)
  assert.equal(notesLeftBehind(notes, "p3"), "")
})
