import { assert, test } from "vitest"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { saveLibraryDocument } from "../../tools/librarySave.ts"
import { useAppStore } from "../store.ts"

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
