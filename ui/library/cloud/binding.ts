import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"
import type { CoEditSession } from "../../collab/session/coEditSession.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"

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
  revertLocalEdit(): Promise<boolean>
  readonly readOnly: boolean
  readonly canPublish: boolean
}
