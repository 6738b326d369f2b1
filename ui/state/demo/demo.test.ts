import { afterEach, assert, test, vi } from "vitest"
import type { CloudRunProgress } from "../../../common/records/automation.ts"
import { demoCloudCall } from "../../account/demo/demoCloudCall.ts"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { saveLibraryDocument } from "../../tools/librarySave.ts"
import { useAppStore } from "../store.ts"

afterEach(() => void vi.useRealTimers())

test("a run takes six seconds a step, and the time that it is held does not count", () => {
  vi.useFakeTimers()
  const { id } = demoCloudCall("runRoutine", ["routine_demo_digest"]) as CloudRunProgress
  const after = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    const { status, step_index } = demoCloudCall("runProgress", [id]) as CloudRunProgress
    return `${status} ${step_index}`
  }
  assert.equal(after(5), "running 0")
  assert.equal(after(600), "waiting 0")
  demoCloudCall("decideRun", [id, true])
  assert.equal(after(5), "running 1")
  demoCloudCall("controlRun", [id, "pause"])
  assert.equal(after(600), "running 1")
  demoCloudCall("controlRun", [id, "resume"])
  assert.equal(after(1), "succeeded 1")

  demoCloudCall("clearRoutineRuns", ["routine_demo_digest"])
  assert.throws(() => after(0), "Run not found.")
  assert.throws(() => demoCloudCall("constructor", []), 'demo cloud: unhandled method "constructor"')
})

test("a page without a host has a Library of samples, which can be read, changed and deleted", async () => {
  const { loadLibrary, deleteLibraryDoc } = useAppStore.getState()
  await loadLibrary()
  const { library } = useAppStore.getState()
  assert.equal(
    library
      .map(({ kind }) => kind)
      .sort()
      .join(),
    "docx,html,html,markdown,markdown,markdown,pdf,video",
  )
  const { id } = library.find(({ title }) => title === "Project Brief.md")!
  assert.include(await readLibraryDoc(id), "## Timeline")
  await saveLibraryDocument({ id }, "Shorter")
  assert.equal(await readLibraryDoc(id), "Shorter")
  await deleteLibraryDoc(id)
  assert.isNull(await readLibraryDoc(id))
  assert.lengthOf(useAppStore.getState().library, 7)
})
