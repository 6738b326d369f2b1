import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"

/** A section of the document as its inspector names it. */
export interface PointedSection {
  readonly path: string
  readonly label: string
}

/** Another person who has the shared document open. */
export interface CollabPeer {
  readonly clientId: string | number
  readonly name: string
  readonly email: string
  readonly avatarUrl: string | null
  readonly color: string
  readonly section: PointedSection | null
  readonly hover: PointedSection | null
  /** Offsets in the shared text. */
  readonly selection: { readonly from: number; readonly to: number } | null
}

/** A change that came from somebody else, by its place in the text after it. */
export interface LiveEdit {
  readonly from: number
  readonly to: number
  readonly author: {
    readonly name?: string
    readonly color?: string
    readonly userId?: string | null
    readonly email?: string
    readonly clientID?: number
  } | null
}

/** What the Library needs of a live session on a shared document. */
export interface CoEditSession {
  readonly ytext: { toString(): string }
  readonly doc: {
    on(event: "update", listener: () => void): void
    off(event: "update", listener: () => void): void
  }
  onPeers: ((peers: readonly CollabPeer[]) => void) | null | undefined
  onError: ((message: string) => void) | null | undefined
  onLiveEdits: ((edits: readonly LiveEdit[]) => void) | null | undefined
  setSection(section: PointedSection | null): void
  setHover(hover: PointedSection | null): void
  /** Makes the shared text equal to this one, and changes only what differs. */
  restore(text: string): void
  close(): Promise<void>
}

/** How a document of the Library hangs together with its copy on the server. */
export interface CloudDocBinding {
  readonly cloudDoc: CloudDocument
  /** Only while the document can be edited together. */
  readonly session: CoEditSession | null
  readonly peers: readonly CollabPeer[]
  readonly live: boolean
  /** The last exchange with the server failed. */
  readonly offline: boolean
  /** Publishes the text of the local file. */
  pushFile(text: string): void
  /** Puts the shared text back over a change of the local file. Answers whether there was one. */
  revertLocalEdit(text: string): Promise<boolean>
  readonly readOnly: boolean
  readonly canPublish: boolean
}
