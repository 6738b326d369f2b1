export type DocKind = "html" | "markdown" | "pdf" | "docx" | "video"

/** One document of the Library's index. */
export interface LibraryEntry {
  readonly id: string
  readonly title: string
  readonly description: string
  readonly kind: DocKind
  /** File name inside the Library folder. */
  readonly file: string
  readonly bytes: number
  readonly createdAt: number
  readonly sourceChatId: string | null
  /** The user or an agent has made it from a file, which others may have written. */
  readonly isImported?: true
  readonly updatedAt?: number
  /** The cloud document that its text has come from. There is one for each, whichever window fetches it. */
  readonly cloudId?: string
}

/** A restore point: an earlier content of a document. */
export interface LibraryVersion {
  readonly file: string
  /** When the content was replaced. */
  readonly ts: number
  readonly bytes: number
}

/** What the page sends to save a document: an existing id updates that document in place. */
export interface LibrarySaveMeta {
  readonly id?: string
  readonly title?: string
  readonly kind?: DocKind
  readonly description?: string
  readonly sourceChatId?: string | null
  /** The text that the new one was made from: what has been written into the file since stays. */
  readonly madeFrom?: string
  /** The cloud document that the text comes from. A new document is made only when there is none for it. */
  readonly cloudId?: string
}

/**
 * The document whose card picture is wanted: one of the Library, or one that `docHost.put` has registered. `stored`: only
 * a picture that is there already.
 */
export type CardPictureRequest = { readonly force?: boolean; readonly stored?: boolean } & (
  | { readonly id: string }
  | { readonly memKey: string; readonly stamp?: string }
)

export type CardPicture = { readonly ok: true; readonly url: string } | { readonly ok: false; readonly error: string }

export interface DashboardTemplate {
  readonly id: string
  /** The name of the file that the user picked. */
  readonly name: string
  /** File name inside the templates folder. */
  readonly file: string
  readonly bytes: number
  readonly createdAt: number
}

export interface VideoToolchainStatus {
  /** Videos can be rendered on this computer. */
  readonly installed: boolean
  /** Without npm the toolchain cannot be fetched. */
  readonly npmAvailable: boolean
  readonly licenseUrl: string
}

export interface VideoProjectMeta {
  readonly fps: number
  readonly width: number
  readonly height: number
  readonly durationInFrames: number
}

export interface VideoProjectInfo {
  readonly dir: string
  readonly exists: boolean
  readonly meta: VideoProjectMeta | null
}

export type VideoInstallResult =
  { readonly ok: true; readonly warning?: string } | { readonly ok: false; readonly error: string }

export type VideoRenderResult =
  | {
      readonly ok: true
      readonly bytes: number
      readonly width: number
      readonly height: number
      readonly fps: number
      readonly durationInFrames: number
      readonly durationSeconds: number
    }
  | { readonly ok: false; readonly error: string; readonly needsToolchain?: boolean }

export interface VideoProgress {
  readonly scope: "install" | "render"
  readonly phase: string
  /** From 0 to 1. */
  readonly percent?: number
  readonly message?: string
  /** The document that is rendered. */
  readonly docId?: string
}
