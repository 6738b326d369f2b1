import * as Y from "yjs"
import { base64ToBytes, bytesToBase64 } from "../../../common/base64.ts"
import type { CollabUpdate } from "../../../common/records/coediting.ts"
import { takeUpdate } from "../../../common/takeUpdate.ts"
import { callServer } from "../../account/callServer.ts"
import { getCollabDoc } from "../calls.ts"
import { COLLAB_REMOTE_ORIGIN, remoteOriginFor } from "./origins.ts"

/** Puts the stored content of a document into a new shared document. */
export type Seed = (doc: Y.Doc, content: string) => void

/** The shared document as it stands on the server, and the number of the last edit in it. */
export async function joinDocument(docId: string, clientId: string, seed: Seed): Promise<{ doc: Y.Doc; seq: number }> {
  const doc = new Y.Doc()
  const state = await callServer("collabState", docId)
  if (state.initialized) {
    applyState(doc, state.state_b64)
    applyUpdates(doc, state.updates)
    return { doc, seq: state.seq }
  }
  const offered = firstState(seed, (await getCollabDoc(docId)).content ?? "")
  const request = { client_id: clientId, state_b64: offered }
  const answer = await callServer("collabInit", docId, request)
  // Of several copies that begin a document at once, one begins it for all.
  applyState(doc, answer.accepted ? offered : answer.state_b64)
  return { doc, seq: answer.accepted ? 0 : (answer.seq ?? 0) }
}

/** Made in a document of its own: whoever opens a text first has not written it. */
function firstState(seed: Seed, content: string): string {
  const doc = new Y.Doc()
  seed(doc, content)
  const state = encodeState(doc)
  doc.destroy()
  return state
}

export const encodeState = (doc: Y.Doc): string => bytesToBase64(Y.encodeStateAsUpdate(doc))

export function applyState(doc: Y.Doc, stateBase64: string | null): void {
  if (stateBase64) takeUpdate(doc, base64ToBytes(stateBase64), COLLAB_REMOTE_ORIGIN)
}

export function applyUpdates(doc: Y.Doc, updates: readonly CollabUpdate[]): void {
  for (const { update_b64, client_id } of updates) {
    try {
      takeUpdate(doc, base64ToBytes(update_b64), remoteOriginFor(client_id))
    } catch {
      // One that cannot be read must not keep the others out.
    }
  }
}
