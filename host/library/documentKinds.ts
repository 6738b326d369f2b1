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
  ...Object.fromEntries(Object.entries(DOC_EXT).map(([kind, extension]) => [extension, kind as DocKind])),
  ".markdown": "markdown",
  ".htm": "html",
}

/** Of the files that the Library takes, without the dot. */
export const documentExtensions = Object.keys(kindByExtension).map((extension) => extension.slice(1))

/** Null: the Library does not take such files. */
export const inferDocKind = (path: string): DocKind | null => kindByExtension[extensionOf(path)] ?? null
