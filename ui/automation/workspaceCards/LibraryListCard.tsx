import { ArrowUpRight, FileCode, FileText, LibraryBig } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { useAppStore } from "../../state/store.ts"
import { ShowMoreButton, useShowMore, WorkspaceCard } from "./WorkspaceCard.tsx"
import { type CardOf, docKindName } from "./workspaceCard.ts"

const MAX_ROWS = 8

export function LibraryListCard({ card: { docIds, readDocId, note } }: { card: CardOf<"library"> }) {
  const library = useAppStore((state) => state.library)
  const documents = docIds.flatMap((id) => library.find((entry) => entry.id === id) ?? [])
  const read = documents.find(({ id }) => id === readDocId)
  const { shown, ...more } = useShowMore(documents, MAX_ROWS)
  const missing = docIds.length - documents.length
  const count = countOf(documents.length, "document")
  return (
    <WorkspaceCard
      icon={<LibraryBig className="i i14" />}
      title={read ? `Read from Library — ${read.title}` : `Library · ${count}`}
    >
      {(read ? [read] : shown).map((document) => (
        <DocumentRow key={document.id} document={document} />
      ))}
      {!read && <ShowMoreButton {...more} />}
      {documents.length === 0 && <p>The Library is empty.</p>}
      {missing > 0 && <p>{countOf(missing, "document has", "documents have")} since been deleted.</p>}
      {read && note && <small>{note}</small>}
    </WorkspaceCard>
  )
}

function DocumentRow({ document: { id, title, kind } }: { document: LibraryEntry }) {
  const Icon = kind === "html" ? FileCode : FileText
  return (
    <button
      type="button"
      className="row"
      title={`Open “${title}” in the Library`}
      onClick={() => useAppStore.getState().openLibraryDoc(id)}
    >
      <Icon className="i i14" />
      <span>{title}</span>
      <small className="pill">{docKindName(kind)}</small>
      <ArrowUpRight className="i i12" />
    </button>
  )
}
