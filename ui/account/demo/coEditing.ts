import type {
  CollabInitReply,
  CollabInitRequest,
  CollabState,
  CollabSyncReply,
  CollabSyncRequest,
  CollabVersionInput,
} from "../../../common/records/coediting.ts"
import { ServerCallError } from "../callServer.ts"
import { openDocument, presentAt, setContent } from "./documents.ts"
import { isoTime } from "./isoTime.ts"
import { demoUser } from "./people.ts"

let versionCount = 0

/** No update is ever dropped, so each one's number is its place in the list. */
export const coEditingMethods = {
  collabState(id: string): CollabState {
    const { state, updates } = openDocument(id)
    const { b64: state_b64 = null, seq: state_seq = 0 } = state ?? {}
    return { initialized: state !== null, state_b64, state_seq, seq: updates.length, updates: updates.slice(state_seq) }
  },

  collabInit(id: string, { state_b64 }: CollabInitRequest): CollabInitReply {
    const entry = openDocument(id)
    const { state } = entry
    if (state) return { accepted: false, state_b64: state.b64, seq: state.seq, state_seq: state.seq }
    entry.state = { b64: state_b64, seq: 0 }
    return { accepted: true, state_b64: null, seq: 0, state_seq: 0 }
  },

  collabSync(id: string, request: CollabSyncRequest): CollabSyncReply {
    const { client_id, compact } = request
    const entry = openDocument(id)
    const { updates, presence } = entry
    for (const update_b64 of request.updates) updates.push({ seq: updates.length + 1, update_b64, client_id })
    if (request.leave) presence.delete(client_id)
    else if (request.presence)
      presence.set(client_id, { email: demoUser.email, state: request.presence, at: Date.now() })
    const compacted = compact !== undefined && compact.covers_seq > (entry.state?.seq ?? 0)
    if (compacted) {
      entry.state = { b64: compact.state_b64, seq: compact.covers_seq }
      setContent(entry, compact.markdown)
    }
    const others = presentAt(entry).filter(([other]) => other !== client_id)
    return {
      seq: updates.length,
      state_seq: entry.state?.seq ?? 0,
      compacted,
      updates: updates.slice(request.since_seq),
      presence: others.map(([other, { email, state }]) => ({ client_id: other, user_email: email, state })),
    }
  },

  collabVersions: (id: string) => ({ versions: openDocument(id).versions }),

  collabVersion(id: string, versionId: string) {
    const version = openDocument(id).versions.find((saved) => saved.id === versionId)
    if (!version) throw new ServerCallError("This version is no longer available.", 404)
    return version
  },

  collabSaveVersion(id: string, input: CollabVersionInput) {
    const { versions, updates } = openDocument(id)
    versions.unshift({
      ...input,
      id: `v${++versionCount}`,
      seq: updates.length,
      created_at: isoTime(),
      created_by: demoUser,
      chars: input.markdown.length,
      contributors: [demoUser],
      named: Boolean(input.label),
    })
    return versions[0]
  },
}
