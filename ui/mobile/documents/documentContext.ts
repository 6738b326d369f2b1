import { isFileKind } from "../../../common/fileKinds.ts"
import { parseJson, recordOf, textOf } from "../../../common/json.ts"
import type { ContextItem } from "../../../common/records/chat.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/** The most that the first message of a document's chat carries of it. */
const DOC_CONTEXT_MAX_CHARS = 24_000

type AboutDocument = Pick<CollabDocument, "id" | "title" | "doc_kind" | "content">

/** What tells the agent which document a conversation is about, and how to read and change it. */
export async function documentContext(document: AboutDocument, chatId: string): Promise<ContextItem> {
  const { id, title } = document
  const snapshot = await snapshotFor(document, chatId)
  const text = [
    `This conversation is about the user's cloud document "${title}" (cloud document id: ${id}).`,
    "To read its CURRENT content, call cloud_read with that id — the snapshot below may be stale by the time you need it.",
    "To edit the document, call cloud_write with the same id and the full revised content. Edit it in place; never create a copy unless asked.",
    "",
    "--- Document snapshot ---",
    snapshot,
  ]
  return { label: `Document — ${title}`, text: text.join("\n") }
}

/** What goes into the chat whole is read by the agent's own tool, so that the agent may write the document at once. */
async function snapshotFor({ id, doc_kind, content = "" }: AboutDocument, chatId: string): Promise<string> {
  if (isFileKind(doc_kind)) return `[a ${doc_kind.toUpperCase()} file — its text is not included here]`
  const left = content.length - DOC_CONTEXT_MAX_CHARS
  if (left > 0)
    return `${content.slice(0, DOC_CONTEXT_MAX_CHARS)}\n\n[truncated — the document continues for ${left.toLocaleString()} more characters]`
  const read = await quietly(getBridge()?.invokeTool?.("cloud_read", { id }, null, { chatId }))
  return read?.ok ? textOf(recordOf(parseJson(read.result ?? "")).content) : content
}
