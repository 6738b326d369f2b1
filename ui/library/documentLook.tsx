import { FileChartColumn, FileText, Film } from "lucide-react"
import type { DocKind } from "../../common/records/library.ts"
import { hasDocKindBadge } from "../kit/display/fileBadges.ts"
import { FileTypeIcon } from "../kit/icons/FileTypeIcon.tsx"
import { cx } from "../kit/index.ts"

const labels: Readonly<Record<DocKind | "chat", string>> = {
  html: "HTML",
  markdown: "MD",
  pdf: "PDF",
  docx: "DOCX",
  video: "MP4",
  chat: "CHAT",
}
/** The account's server may have kinds that are new here. */
export const kindLabel = (kind: string): string =>
  (labels as Readonly<Record<string, string>>)[kind] ?? kind.toUpperCase()

/** Picture of a kind of document. `large` stands where its card has nothing else to show. */
export function KindIcon({ kind, large = false }: { kind: string; large?: boolean }) {
  // The cloud has kinds of its own, which have no badge.
  if (hasDocKindBadge(kind as DocKind)) return <FileTypeIcon kind={kind as DocKind} size={large ? 36 : 16} />
  const Icon = kind === "video" ? Film : kind === "markdown" || kind === "chat" ? FileText : FileChartColumn
  return <Icon className={cx("i", { large })} />
}

/** The colour behind a document's frame is that of its page, so that nothing flashes while it loads. */
export const docBackdropClass = (kind: string): string =>
  `doc-back ${["markdown", "pdf", "video"].includes(kind) ? kind : "paper"}`
