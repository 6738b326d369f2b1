import type { ToolSchema } from "../../common/records/models.ts"
import { text, toolSchema } from "../../common/tools/schema.ts"

/** `hasDevices`: other devices reach the account's server. */
export const uploadSchemas = (hasDevices: boolean): readonly ToolSchema[] => {
  const use = `so automated workflows can use it${hasDevices ? " (and it syncs across the user's devices)" : ""}`
  return [
    toolSchema(
      "upload_library_doc",
      `Save a Library document to the cloud ${use}. ONLY call this when the user EXPLICITLY asks to put a specific Library document in the cloud / sync it / save it to the server. NEVER call it on your own initiative, and never just because you created a document. Identify the document by its title or id.`,
      {
        title: text("The Library document title to upload (or use id)."),
        id: text("The Library document id, if known."),
      },
    ),
    toolSchema(
      "upload_memory_note",
      `Save a Memory vault note to the cloud ${use}. ONLY call this when the user EXPLICITLY asks to put a specific memory note in the cloud / sync it / save it to the server. NEVER call it on your own initiative or right after creating a note. Identify the note by its exact name. It only looks in the vaults that this chat has selected.`,
      {
        "name*": text("The exact memory note name to upload."),
        vault: text(
          "Name of the selected vault that holds the note. Only needed when the name exists in more than one.",
        ),
      },
    ),
  ]
}
