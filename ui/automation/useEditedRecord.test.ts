import { expect, test } from "vitest"
import { followStored } from "./useEditedRecord.ts"

const base = { id: "rt_1", prompt: "Old", name: "Notes", runCount: 1 }

test("unsaved edits outlive a run that ends, but not somebody else's change of the same field", () => {
  const draft = { ...base, prompt: "Typing" }
  expect(followStored(draft, base, { ...base, runCount: 2 })).toEqual({ ...base, prompt: "Typing", runCount: 2 })
  expect(followStored(draft, base, { ...base, prompt: "Theirs" }).prompt).toBe("Theirs")
})

test("a field that was emptied stays empty, and another record brings its own", () => {
  const before = { ...base, folder: "/work" as string | undefined }
  const draft = { ...before, folder: undefined }
  expect(followStored(draft, before, { ...before, runCount: 2 }).folder).toBeUndefined()
  expect(followStored(draft, before, { ...before, id: "rt_2" }).folder).toBe("/work")
})
