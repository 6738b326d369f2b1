import { flag, list, number, record, text, textOrEmpty } from "../../common/tools/schema.ts"
import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import { requireExt } from "./guards.ts"
import type { OfficeTasks } from "./officeWorker.ts"
import { type HostTool, hostTool } from "./tool.ts"

export type OfficeThread = Pick<WorkerThread<OfficeTasks>, "call">

const WORD = "Word document"

export function officeToolsWith(thread: OfficeThread): { readonly readDocx: HostTool; readonly editDocx: HostTool } {
  const readDocx = hostTool({
    name: "read_docx",
    description: "Read a Word file; the paragraph numbers are what edit_docx takes.",
    parameters: {
      "path*": text(),
      offset: number("First paragraph to show, from 0."),
      limit: number("How many paragraphs. Default 400."),
    },
    async run({ path, offset, limit }, { folder }) {
      requireExt(folder.path(path), ".docx", "read_docx")
      return thread.call("readDocx", [await folder.readFile(path, WORD), { offset, limit }])
    },
  })

  const editDocx = hostTool({
    name: "edit_docx",
    description:
      "Edit a Word file in place, keeping its formatting. Pass track_changes when someone must review. Any warning in `check` is a defect to fix.",
    parameters: {
      "path*": text(),
      "edits*": list(
        record({
          find: text("The wording to replace or delete, as it stands in one paragraph."),
          replace: textOrEmpty("What stands there afterwards."),
          all: flag("Every place instead of the only one."),
          paragraph: number("The paragraph that is meant, by its number in read_docx."),
          insert_after: text("A new paragraph after that one."),
          insert_before: text("A new paragraph before that one."),
          delete: flag("Delete that paragraph."),
        }),
        "Done in order.",
      ),
      track_changes: flag("Write the edits as changes that someone can accept or reject."),
      author: text('Who made the changes. Default "Pelmora"; use the user\'s name when you know it.'),
    },
    async run({ path, edits, track_changes, author }, { folder }) {
      requireExt(folder.path(path), ".docx", "edit_docx")
      const before = await folder.readFile(path, WORD)
      const options = { trackChanges: track_changes === true, author }
      const { applied, notes, document } = await thread.call("editDocx", [before, edits, options])
      await folder.writeFile(path, document)
      const check = await thread.call("inspectDocx", [await folder.readFile(path, WORD)])
      const answer = { ok: true, path, bytes: document.length, applied, ...(notes.length > 0 && { notes }), check }
      return JSON.stringify(answer)
    },
  })

  return { readDocx, editDocx }
}

export const officeTools = officeToolsWith(new WorkerThread<OfficeTasks>(shippedFile("officeWorker.js")))
