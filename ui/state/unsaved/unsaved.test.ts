import { expect, test } from "vitest"
import { useAppStore } from "../store.ts"
import { shownForm } from "./unsaved.ts"

const key = "note:v:Talk"
const form = (stored: object) => shownForm(useAppStore.getState().unsaved[key], stored)

test("what is typed while a form is being saved stays in it, and a refused save takes nothing", async () => {
  const { typeInto, saveUnsaved } = useAppStore.getState()
  const stored = { content: "Hello", tags: ["a"] }
  typeInto(key, stored, { content: "Hello you" })

  expect(await saveUnsaved(key, async () => null)).toBe(false)
  await expect(saveUnsaved(key, () => Promise.reject(new Error("Offline")))).rejects.toThrow("Offline")
  expect(form(stored)).toEqual({ content: "Hello you", tags: ["a"] })

  // Somebody else has added a tag, which is saved along.
  const written = { content: "Hello you", tags: ["a", "b"] }
  await saveUnsaved(key, async () => {
    typeInto(key, stored, { content: "Hello you all" })
    return written
  })
  expect(form(written)).toEqual({ content: "Hello you all", tags: ["a", "b"] })

  typeInto(key, written, { content: "Hello you" })
  expect(useAppStore.getState().unsaved).toEqual({})
})
