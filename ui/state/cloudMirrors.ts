import type { CloudDocument } from "../../common/records/cloudDocuments.ts"
import type { DocKind, LibraryEntry } from "../../common/records/library.ts"
import { getBridge } from "../bridge.ts"

// Library documents on this computer that mirror documents of the account's server.

type Mirrored = Pick<CloudDocument, "id" | "local_id" | "title" | "description" | "doc_kind"> & {
  readonly content?: string
}

const kinds: readonly DocKind[] = ["html", "markdown", "pdf", "docx", "video"]

/**
 * Whether the content can be a document of the kind. The files of PDF and Word documents travel whole, as data
 * addresses: any other text would destroy them. Videos do not travel at all.
 */
export function fitsKind(kind: string, content: string): kind is DocKind {
  if (kind === "pdf" || kind === "docx") return /^data:[^,]*;base64,./.test(content)
  return kind === "markdown" || kind === "html"
}

/** The Library document that already mirrors it: the noted one, or the one that it was published from here. */
export function mirrorOf(
  { id, local_id }: Pick<CloudDocument, "id" | "local_id">,
  cloudMirrors: Readonly<Record<string, string>>,
  library: readonly LibraryEntry[],
): string | undefined {
  return [cloudMirrors[id], local_id].find((docId) => docId && library.some((entry) => entry.id === docId)) ?? undefined
}

/** Writes the mirror and answers its Library id. Without one to write over, the host makes the document and its id. */
export async function saveMirror(document: Mirrored, mirror?: LibraryEntry): Promise<string> {
  const kind = kinds.find((known) => known === document.doc_kind) ?? "markdown"
  const content = document.content ?? ""
  const failure = new Error("The document could not be saved to the Library.")
  if (!fitsKind(kind, content) || (mirror && mirror.kind !== kind)) throw failure
  const { title, description } = document
  const meta = { ...(mirror ? { id: mirror.id } : {}), title, ...(description ? { description } : {}), kind }
  const saved = await getBridge()?.library?.save?.(meta, content)
  if (!saved?.id) throw failure
  return saved.id
}
