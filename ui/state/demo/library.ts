// The Library of a page that runs without the host. It lasts as long as the page.
import { nanoid } from "nanoid"
import type { DocKind, LibraryEntry, LibrarySaveMeta } from "../../../common/records/library.ts"
import { launchChecklist, meetingNotes, pricingPage, revenuePage, sampleProjectBrief } from "./libraryTexts.ts"

const DAY_MS = 24 * 60 * 60_000
const endings: Readonly<Record<DocKind, string>> = {
  markdown: "md",
  html: "html",
  pdf: "pdf",
  docx: "docx",
  video: "mp4",
}

/** A number in place of the text is the size of a file that is not really there. */
const samples: readonly (readonly [title: string, kind: DocKind, description: string, content: string | number])[] = [
  ["Project Brief.md", "markdown", "Goals, timeline and open questions", sampleProjectBrief],
  ["Quarterly revenue", "html", "The year so far, quarter by quarter", revenuePage],
  ["Meeting notes", "markdown", "What the weekly planning decided", meetingNotes],
  ["Pricing page", "html", "A draft with three plans", pricingPage],
  ["Launch checklist", "markdown", "What is left before the launch", launchChecklist],
  ["Master services agreement", "pdf", "The signed copy", 284_000],
  ["Board update", "docx", "A draft for the next meeting", 46_000],
  ["Product tour", "video", "One minute through the new portal", 8_400_000],
]

const documents = new Map<string, { readonly entry: LibraryEntry; readonly text: string | null }>()

function keep(meta: LibrarySaveMeta & { readonly id: string }, content: string | number, createdAt: number): void {
  const before = documents.get(meta.id)?.entry
  const { id, title = before?.title ?? "Untitled", description = before?.description ?? "" } = meta
  const kind = before?.kind ?? meta.kind ?? "html"
  const text = typeof content === "string" ? content : null
  const bytes = typeof content === "string" ? new Blob([content]).size : content
  const times = before ? { createdAt: before.createdAt, updatedAt: createdAt } : { createdAt }
  const entry = { id, title, description, kind, file: `${id}.${endings[kind]}`, bytes, sourceChatId: null, ...times }
  documents.set(id, { entry, text })
}

for (const [index, [title, kind, description, content]] of samples.entries()) {
  keep({ id: `demo-doc-${index + 1}`, title, kind, description }, content, Date.now() - (index + 1) * DAY_MS)
}

/** Newest first. */
export const listDemoLibraryDocs = (): LibraryEntry[] =>
  [...documents.values()].map(({ entry }) => entry).sort((a, b) => b.createdAt - a.createdAt)

export const removeDemoLibraryDoc = (id: string): void => void documents.delete(id)

export const readDemoLibraryDoc = (id: string): string | null => documents.get(id)?.text ?? null

/** Answers the document's id. */
export function saveDemoLibraryDoc(meta: LibrarySaveMeta, text: string): string {
  const id = meta.id || nanoid(10)
  keep({ ...meta, id }, text, Date.now())
  return id
}
