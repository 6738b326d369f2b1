import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { CoEditSession } from "../../collab/session/coEditSession.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"

/** How a document of the Library hangs together with its copy on the server. */
export interface CloudDocBinding {
  readonly cloudDoc: CollabDocument
  /** Only while the document can be edited together. */
  readonly session: CoEditSession | null
  readonly peers: readonly CollabPeer[]
  readonly live: boolean
  /** Why the last exchange with the server has failed; empty when it has not. */
  readonly problem: string
  /** Publishes what has been changed in the local file. */
  pushFile(): void
  /** Fetches the newest shared text, where no live session brings it. */
  fetchShared(): Promise<void>
  /** Puts the shared text back over a change of the local file. Answers whether there was one. */
  revertLocalEdit(): Promise<boolean>
  readonly readOnly: boolean
  readonly canPublish: boolean
}
