import { messageOf } from "../../common/failure.ts"
import type { DocumentCheck } from "../../common/records/tools.ts"
import { either, flag, list, number, record, text, textOrEmpty } from "../../common/tools/schema.ts"
import { type Secret, withoutSecrets } from "../credentials/hiddenText.ts"
import { requireExt } from "../files/guards.ts"
import { inTurn } from "../files/inTurn.ts"
import type { WorkingFolder } from "../files/workingFolder.ts"
import { type OfficeThread, officeThread } from "../office/thread.ts"
import { editAnswer } from "./editAnswer.ts"
import { argumentsWithOwnKeys, lossOf, noteOnReferences } from "./ownKeys.ts"
import { type HostTool, hostTool } from "./tool.ts"

const WORD = "Word document"
const CHECK = "Any warning in `check` is a defect to fix."

export type OfficeCalls = Pick<OfficeThread, "call">

/** Word files, workbooks and presentations. */
export function officeToolsWith(thread: OfficeCalls): HostTool[] {
  const readDocx = hostTool({
    name: "read_docx",
    readsLibrary: true,
    description: "Read a Word file; the paragraph numbers are what edit_docx takes.",
    parameters: {
      "path*": text(),
      offset: number("First paragraph to show, from 0."),
      limit: number("How many paragraphs. Default 400."),
    },
    async run({ path, offset, limit }, { folder, secrets }) {
      requireExt(folder.path(path), ".docx", "read_docx")
      await using file = await folder.openFile(path, WORD)
      return await thread.call("readDocx", [file.fd, { offset, limit, secrets: secrets() }], limitFor(path))
    },
  })

  const editDocx = hostTool({
    name: "edit_docx",
    description: `Edit a Word file in place, keeping its formatting. Pass track_changes when someone must review. ${CHECK}`,
    parameters: {
      "path*": text(),
      "edits*": list(
        record({
          find: text("The wording to replace, as it stands in one paragraph."),
          replace: textOrEmpty('What stands there afterwards; "" deletes it.'),
          all: flag("Every place instead of the only one."),
          paragraph: number("The paragraph that is meant, by its number in read_docx."),
          insert_after: text("A new paragraph after that one."),
          insert_before: text("A new paragraph before that one."),
          delete: flag("Delete that paragraph."),
        }),
        "Done in order; numbers count in the document as the edits before have left it.",
      ),
      track_changes: flag("Write the edits as changes that someone can accept or reject."),
      author: text('Who made the changes. Default "Pelmora"; use the user\'s name when you know it.'),
    },
    run({ path, edits, track_changes, author }, { folder, secrets }) {
      const place = requireExt(folder.path(path), ".docx", "edit_docx")
      return inTurn(place, async () => {
        await using file = await folder.openFile(path, WORD)
        const options = { trackChanges: track_changes === true, author }
        const meant = await withKeysOf(folder, path, edits, secrets())
        const edited = await thread.call("editDocx", [file.fd, meant, options], limitFor(path))
        await folder.writeFile(path, edited.document)
        await using written = await folder.openFile(path, WORD)
        const check = await thread.call("inspectDocx", [written.fd], limitFor(path))
        return editAnswer(path, edited, check)
      })
    },
  })

  /** With the saved keys that the file holds, where the model has read and written references. */
  const withKeysOf = <T>(
    folder: WorkingFolder,
    path: string,
    given: T,
    secrets: readonly Secret[],
    isWhole = false,
  ): Promise<T> => {
    const readBefore = async () => {
      const file = await folder.openFile(path).catch(() => null)
      if (!file) return ""
      // No model has read a key in a file that cannot be read.
      return thread
        .call("wordsOf", [file.fd], limitFor(path))
        .catch(() => "")
        .finally(() => file.close())
    }
    return argumentsWithOwnKeys(given, secrets, readBefore, isWhole)
  }

  /** Puts a new file into its place and answers with what is found in it there. */
  async function write(
    folder: WorkingFolder,
    path: string,
    document: Uint8Array,
    inspect: "inspectDocx" | "inspectXlsx" | "inspectPptx",
    left: readonly string[] = [],
  ): Promise<string> {
    await folder.writeFile(path, document)
    await using file = await folder.openFile(path)
    const check = await thread.call(inspect, [file.fd], limitFor(path)).catch(cannotReopen)
    return JSON.stringify({ ok: true, path, bytes: document.length, check: withWarnings(check, left) })
  }

  const writeDocx = hostTool({
    name: "write_docx",
    description: `Write a new Word file from Markdown. ${CHECK}`,
    parameters: {
      "path*": text("Ends in .docx. An existing file is replaced."),
      "markdown*": textOrEmpty("Pictures by their path in the working folder."),
      title: text("Heads the document."),
      description: text("For the file's properties."),
    },
    async run({ path, markdown, title, description }, { folder, secrets }) {
      requireExt(folder.path(path), ".docx", "write_docx")
      const given = { markdown, title, subject: description }
      const content = await withKeysOf(folder, path, given, secrets(), true)
      const document = await thread.call("writeDocx", [content, folder.root], limitFor(path))
      if (content !== given) {
        // To Markdown some characters of a key may be signs.
        const shown = withoutSecrets(await thread.call("extractText", [document], limitFor(path)), secrets())
        const lost = secrets().find(({ reference }) => markdown.includes(reference) && !shown.includes(reference))
        if (lost) throw lossOf(lost.reference)
      }
      return write(folder, path, document, "inspectDocx", notesOn(content))
    },
  })

  const writeXlsx = hostTool({
    name: "write_xlsx",
    description: `Write a new workbook; a text beginning with = is a formula. ${CHECK}`,
    parameters: {
      "path*": text("Ends in .xlsx. An existing file is replaced."),
      "sheets*": list(
        record({
          name: text(),
          rows: list(list(cell), "Row by row, the header first."),
          header: flag("The first row is a header. Default true."),
          columns: list(
            record({
              width: number("In characters. Fits the content when left out."),
              format: text('A number format, such as "$#,##0.00" or "0.0%".'),
            }),
            "From the first column on.",
          ),
          freeze_header: flag("Default true."),
          autofilter: flag("Default true."),
        }),
      ),
    },
    async run({ path, sheets }, { folder, secrets }) {
      requireExt(folder.path(path), ".xlsx", "write_xlsx")
      const meant = await withKeysOf(folder, path, sheets, secrets(), true)
      const { file, warnings } = await thread.call("writeXlsx", [meant], limitFor(path))
      return write(folder, path, file, "inspectXlsx", [...warnings, ...notesOn(meant)])
    },
  })

  const writePptx = hostTool({
    name: "write_pptx",
    description: `Write a new presentation. ${CHECK}`,
    parameters: {
      "path*": text("Ends in .pptx. An existing file is replaced."),
      "slides*": list(
        record({
          title: text(),
          subtitle: text("With a title and nothing else it makes a title slide."),
          bullets: list(either([text(), record({ "text*": text(), level: number("0 to 4.") })])),
          body: text("A paragraph."),
          image: text("A picture in the working folder."),
          notes: text("What the speaker says."),
        }),
      ),
      title: text("For the file's properties."),
    },
    async run({ path, slides, title }, { folder, secrets }) {
      requireExt(folder.path(path), ".pptx", "write_pptx")
      const meant = await withKeysOf(folder, path, slides, secrets(), true)
      const { file, warnings } = await thread.call("writePptx", [meant, title, folder.root], limitFor(path))
      return write(folder, path, file, "inspectPptx", [...warnings, ...notesOn(meant)])
    },
  })

  return [readDocx, editDocx, writeDocx, writeXlsx, writePptx]
}

const cell = either(
  [text(), number(), flag(), record({ "date*": text("Such as 2026-03-31."), format: text("Default yyyy-mm-dd.") })],
  'Dates as {"date": "2026-03-31"}; "" for an empty cell.',
)

const limitFor = (path: string) => ({
  timeoutMs: 120_000,
  message: `${path} took too long. It may be damaged, or far too large.`,
})

/** On the references that a new document is left with. */
function notesOn(content: unknown): string[] {
  const note = noteOnReferences(JSON.stringify(content), "").trim()
  return note ? [note] : []
}

const cannotReopen = (error: unknown): DocumentCheck => ({
  complete: false,
  warnings: [`could not re-open the file we just wrote: ${messageOf(error)}`],
})

function withWarnings(check: DocumentCheck, more: readonly string[]): DocumentCheck {
  const warnings = [...(check.warnings ?? []), ...more]
  return warnings.length > 0 ? { ...check, complete: false, warnings } : check
}

export const officeTools = officeToolsWith(officeThread)
