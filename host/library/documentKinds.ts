import { extensionOf } from "../../common/fileKinds.ts"
import type { DocKind } from "../../common/records/library.ts"

export const DOC_EXT: Readonly<Record<DocKind, string>> = {
  html: ".html",
  markdown: ".md",
  pdf: ".pdf",
  docx: ".docx",
  video: ".mp4",
}

export const DOC_DEFAULT_TITLE: Readonly<Record<DocKind, string>> = {
  html: "Untitled dashboard",
  markdown: "Untitled document",
  pdf: "PDF document",
  docx: "Word document",
  video: "Untitled video",
}

const kindByExtension: Readonly<Record<string, DocKind>> = {
  ".docx": "docx",
  ".htm": "html",
  ".html": "html",
  ".markdown": "markdown",
  ".md": "markdown",
  ".mp4": "video",
  ".pdf": "pdf",
}

/** Null: the Library does not take such files. */
export const inferDocKind = (path: string): DocKind | null => kindByExtension[extensionOf(path)] ?? null

export const isDocKind = (kind: unknown): kind is DocKind => typeof kind === "string" && Object.hasOwn(DOC_EXT, kind)
