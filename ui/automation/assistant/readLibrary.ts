import { isPageKind, isTextKind } from "../../../common/fileKinds.ts"
import type { JsonRecord } from "../../../common/json.ts"
import { localIsoTime } from "../../../common/localIsoTime.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { flag, text, toolSchema } from "../../../common/tools/schema.ts"
import { getBridge } from "../../bridge.ts"
import { wayToShared } from "../../engine/documents/libraryFiles.ts"
import { fetchNewest } from "../../state/cloud/cloudMirrors.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { type AssistantTool, type AssistantToolContext, textIn } from "./assistantTool.ts"
import { htmlToReadableText } from "./htmlToReadableText.ts"
import { resolveLibraryDocRef } from "./references.ts"

const MAX_CHARS = 40_000
const MARKUP_WITHIN = 500
const UNOPENED = "What others share with the user, and was never opened here, is in cloud_list."

export const readLibrary: AssistantTool = {
  schema: toolSchema(
    "read_library",
    "The user's Library of saved documents (reports, dashboards, notes the app generated or saved). Call with NO arguments to list every document (id, title, kind, size, source chat). Pass `doc` (an id or title from the list) to read one: markdown comes back verbatim; HTML dashboards come back as extracted text unless full=true. Shows the user a clickable Library card in your dock.",
    {
      doc: text("Document id or title to read. Omit to list all documents."),
      full: flag("Return the complete raw file (HTML markup included, no length trimming). Default false."),
    },
  ),
  async run(args, context) {
    const library = useAppStore.getState().library.toSorted((a, b) => b.createdAt - a.createdAt)
    const wanted = textIn(args, "doc")
    if (!wanted) return listDocuments(library, context)
    const entry = resolveLibraryDocRef({ library }, wanted)
    if (!entry) {
      throw new Error(
        `No Library document matches "${wanted}" - call read_library with no arguments to list them. ${UNOPENED}`,
      )
    }
    await fetchNewest(useAppStore.getState, entry.id)
    // These are read by the tools that understand them.
    if (!isTextKind(entry.kind)) return namePath(entry, context)
    return readDocument(entry, args.full === true, context)
  },
}

function listDocuments(library: readonly LibraryEntry[], { pushCard }: AssistantToolContext): JsonRecord {
  const { chats } = useAppStore.getState()
  pushCard({ type: "library", docIds: library.map(({ id }) => id) })
  return {
    count: library.length,
    docs: library.map(({ id, title, kind, bytes, createdAt, sourceChatId }) => ({
      id,
      title,
      kind,
      bytes,
      created: localIsoTime(createdAt).slice(0, 10),
      source_chat: sourceChatId ? chats[sourceChatId]?.title : undefined,
      shared: wayToShared({ id, kind }),
    })),
    note:
      library.length > 0
        ? "A Library card is shown in your dock. Pass doc=<id or title> to read one."
        : `The Library is empty. ${UNOPENED}`,
  }
}

async function namePath(
  { id, title, kind, file }: LibraryEntry,
  { pushCard }: AssistantToolContext,
): Promise<JsonRecord> {
  const folder = await quietly(getBridge()?.library?.path?.())
  pushCard({ type: "library", docIds: [id], readDocId: id })
  return {
    id,
    title,
    kind,
    file: folder ? `${folder}/${file}` : file,
    note: `A ${kind} is a binary file - read it with your own document tools (e.g. read_pdf) at the path above.`,
  }
}

async function readDocument(
  { id, title, kind }: LibraryEntry,
  full: boolean,
  { pushCard }: AssistantToolContext,
): Promise<JsonRecord> {
  const raw = await quietly(getBridge()?.library?.read?.(id))
  if (!raw) throw new Error(`Could not read "${title}" from disk.`)
  const { content, notes } = full ? { content: raw, notes: [] } : readableContent(raw, kind)
  const note = notes.join(" ") || undefined
  pushCard({ type: "library", docIds: [id], readDocId: id, ...(note && { note }) })
  return { id, title, kind, chars: raw.length, note, shared: wayToShared({ id, kind }), content }
}

function readableContent(raw: string, kind: LibraryEntry["kind"]) {
  const notes: string[] = []
  let content = raw
  if (isPageKind(kind) && /<[a-z!/]/i.test(raw.slice(0, MARKUP_WITHIN))) {
    content = htmlToReadableText(raw)
    const lengths = `${raw.length.toLocaleString()} → ${content.length.toLocaleString()}`
    notes.push(`HTML converted to readable text (${lengths} chars); pass full=true for the raw markup.`)
    if (/<script\b/i.test(raw)) notes.push("What its scripts draw, such as charts and tables, stands only there.")
  }
  if (content.length > MAX_CHARS) {
    const lengths = `${MAX_CHARS.toLocaleString()} of ${content.length.toLocaleString()}`
    notes.push(`Showing the first ${lengths} chars - pass full=true for everything.`)
    content = content.slice(0, MAX_CHARS)
  }
  return { content, notes }
}
