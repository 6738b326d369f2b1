import type { DocKind } from "./records/library.ts"

/** What files are by their names; extensions are in lower case and include the dot. */

/** The largest file that crosses the bridge as a data URL, as text a third larger. */
export const MEDIA_IPC_MAX_BYTES = 64_000_000

/** What a Deep Dive reads as it is. */
export const PLAIN_DOCUMENT = /\.(?:md|markdown|txt)$/i

/**
 * How a document of each kind is kept and travels: as a page, as a text that becomes one, or as an encoded file. A film
 * does not travel.
 */
const docForms = {
  html: "page",
  markdown: "text",
  pdf: "file",
  docx: "file",
  video: "film",
} as const satisfies Readonly<Record<DocKind, "page" | "text" | "file" | "film">>

type KindOf<Form> = { [Kind in DocKind]: (typeof docForms)[Kind] extends Form ? Kind : never }[DocKind]
export type PageKind = KindOf<"page">
export type TextKind = PageKind | KindOf<"text">
export type FileKind = KindOf<"file">

export const isDocKind = (kind: unknown): kind is DocKind => typeof kind === "string" && Object.hasOwn(docForms, kind)
export const isPageKind = (kind: string): kind is PageKind => isDocKind(kind) && docForms[kind] === "page"
export const isTextKind = (kind: string): kind is TextKind =>
  isPageKind(kind) || (isDocKind(kind) && docForms[kind] === "text")
export const isFileKind = (kind: string): kind is FileKind => isDocKind(kind) && docForms[kind] === "file"

/**
 * Whether the content can be a document of the kind. The files of PDF and Word documents travel whole, as data
 * addresses: any other text would destroy them. Videos do not travel at all.
 */
export function fitsKind(kind: string, content: string): boolean {
  if (isFileKind(kind)) return /^data:[^,]*;base64,./.test(content)
  return isTextKind(kind)
}

export const IMAGE_EXTS: ReadonlySet<string> = new Set([
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".bmp",
  ".svg",
  ".avif",
])

const MEDIA_MIME_FOR: Readonly<Record<string, string>> = {
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".wave": "audio/wav",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".ogg": "audio/ogg",
  ".oga": "audio/ogg",
  ".opus": "audio/ogg",
  ".flac": "audio/flac",
  ".weba": "audio/webm",
  ".amr": "audio/amr",
  ".wma": "audio/x-ms-wma",
  ".aif": "audio/aiff",
  ".aiff": "audio/aiff",
  ".caf": "audio/x-caf",
  ".mka": "audio/x-matroska",
  ".mp4": "video/mp4",
  ".mov": "video/quicktime",
  ".m4v": "video/x-m4v",
  ".webm": "video/webm",
  ".mkv": "video/x-matroska",
  ".avi": "video/x-msvideo",
  ".wmv": "video/x-ms-wmv",
  ".flv": "video/x-flv",
  ".mpg": "video/mpeg",
  ".mpeg": "video/mpeg",
  ".3gp": "video/3gpp",
}

/** Sound and video. */
export const MEDIA_EXTS: ReadonlySet<string> = new Set(Object.keys(MEDIA_MIME_FOR))

export const mediaMimeFor = (ext: string): string => MEDIA_MIME_FOR[ext] ?? "application/octet-stream"

export function imageMimeFor(ext: string): string {
  if (ext === ".svg") return "image/svg+xml"
  return ext === ".jpg" ? "image/jpeg" : `image/${ext.slice(1)}`
}

/** "" for a name without an extension. */
export const extensionOf = (name: string): string => (/\.[^./\\]+$/.exec(name)?.[0] ?? "").toLowerCase()

export function isAudioFileName(name: string | undefined): boolean {
  const ext = extensionOf(name ?? "")
  // Recorders write sound alone under this extension, whatever its type says.
  return ext === ".webm" || mediaMimeFor(ext).startsWith("audio/")
}

export function isVideoFileName(name: string | undefined): boolean {
  return !isAudioFileName(name) && mediaMimeFor(extensionOf(name ?? "")).startsWith("video/")
}

export const isMediaFileName = (name: string | undefined): boolean => MEDIA_EXTS.has(extensionOf(name ?? ""))
