import type { DocKind } from "../../../common/records/library.ts"

export interface FileBadge {
  readonly label: string
  readonly color: string
}

export const FILE_BADGES = {
  pdf: { label: "PDF", color: "#E5484D" },
  doc: { label: "DOC", color: "#3B82F6" },
  xls: { label: "XLS", color: "#22A06B" },
  ppt: { label: "PPT", color: "#E8833A" },
  txt: { label: "TXT", color: "#8A93A6" },
  csv: { label: "CSV", color: "#22A06B" },
  code: { label: "{ }", color: "#8B7FE8" },
  zip: { label: "ZIP", color: "#8A93A6" },
} satisfies Record<string, FileBadge>

export type FileBadgeKind = keyof typeof FILE_BADGES

export const UNKNOWN_FILE_BADGE: FileBadge = { label: "FILE", color: "#8A93A6" }
export const MEDIA_BADGE_COLORS = { audio: "#5CC8A8", video: "#C77DD8" } as const

const extensions: Readonly<Record<FileBadgeKind, string>> = {
  pdf: "pdf",
  doc: "doc docx rtf odt",
  xls: "xls xlsx xlsm ods",
  ppt: "ppt pptx odp",
  csv: "csv tsv",
  zip: "zip rar 7z tar gz",
  txt: "txt log md markdown rst",
  code: "js mjs cjs jsx ts tsx py rb go rs java kt c h cpp cs php swift html htm css json xml yml yaml sh sql",
}
const FILE_EXTENSION_KINDS = new Map(
  Object.entries(extensions).flatMap(([kind, list]) => list.split(" ").map((ext) => [ext, kind as FileBadgeKind])),
)

export function fileBadgeKind(fileName: string): FileBadgeKind | undefined {
  const extension = /\.([a-z\d]+)$/i.exec(fileName)?.[1]
  return FILE_EXTENSION_KINDS.get(extension?.toLowerCase() ?? "")
}

const DOC_KIND_BADGES: Partial<Readonly<Record<DocKind, FileBadgeKind>>> = { pdf: "pdf", docx: "doc" }

/** The badge of a Library document by its kind; other kinds have pictures of their own. */
export const docKindBadge = (kind: DocKind | undefined): FileBadgeKind | undefined => kind && DOC_KIND_BADGES[kind]
export const hasDocKindBadge = (kind: DocKind): boolean => docKindBadge(kind) !== undefined
