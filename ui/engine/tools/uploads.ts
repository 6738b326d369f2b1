import { textOf } from "../../../common/json.ts"
import { calledVaults, vaultOfNote } from "../../../common/notes/selectedVaults.ts"
import type { HostResult } from "../../../common/records/account.ts"
import { toolError, toolOk } from "../../../common/tools/result.ts"
import { uploadSchemas } from "../../account/uploadTools.ts"
import { resolveLibraryDocRef } from "../../automation/assistant/references.ts"
import { useAppStore } from "../../state/store.ts"
import type { PageTool } from "./pageTool.ts"

/** Puts a document or a note into the cloud, for workflows that run there. */
export const uploads: PageTool = {
  schemas: uploadSchemas(true),
  async run(name, args, { run }) {
    const state = useAppStore.getState()
    if (name === "upload_memory_note") {
      const note = textOf(args.name).trim()
      if (!note) return toolError("name is required.")
      const vault = await vaultWith(note, textOf(args.vault), run.meta.vaultIds ?? [])
      return uploaded(note, await state.uploadMemoryNoteToCloud(note, vault.id))
    }
    const wanted = textOf(args.id).trim() || textOf(args.title).trim()
    const document = resolveLibraryDocRef(state, wanted)
    if (!document) return toolError(`No Library document matches "${wanted}".`)
    return uploaded(document.title, await state.uploadLibraryDocToCloud(document.id))
  },
}

/** The one of the chat's vaults that has the note. */
async function vaultWith(note: string, vault: string, vaultIds: readonly string[]) {
  const { memoryVaults, readMemoryNote } = useAppStore.getState()
  const called = calledVaults(
    memoryVaults.filter(({ id }) => vaultIds.includes(id)),
    vault,
  )
  const notes = await Promise.all(called.map(({ id }) => readMemoryNote(note, id)))
  const found = called.filter((_, index) => notes[index])
  return vaultOfNote("upload", note, called, found)
}

function uploaded(what: string, answer: HostResult) {
  return answer.ok ? toolOk({ uploaded: what }) : toolError(answer.error)
}
