import { isFileKind } from "../../../common/fileKinds.ts"
import type { ContextItem } from "../../../common/records/chat.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"

/** The most that the first message of a document's chat carries of it. */
const DOC_CONTEXT_MAX_CHARS = 24_000

/** What tells the agent which document a conversation is about, and how to read and change it. */
export function documentContext({
  id,
  title,
  doc_kind,
  content: stored = "",
}: Pick<CollabDocument, "id" | "title" | "doc_kind" | "content">): ContextItem {
  const content = isFileKind(doc_kind) ? `[a ${doc_kind.toUpperCase()} file — its text is not included here]` : stored
  const left = content.length - DOC_CONTEXT_MAX_CHARS
  const snapshot =
    left > 0
      ? `${content.slice(0, DOC_CONTEXT_MAX_CHARS)}\n\n[truncated — the document continues for ${left.toLocaleString()} more characters]`
      : content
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
