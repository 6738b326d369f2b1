import { vi } from "vitest"
import { recordOf } from "../../common/json.ts"
import type { ApiResult } from "../../common/records/account.ts"
import type {
  CollabInitRequest,
  CollabSyncReply,
  CollabSyncRequest,
  CollabUpdate,
} from "../../common/records/coediting.ts"

export const ada = { email: "ada@example.org", name: "Ada", userId: "1" }
export const bob = { email: "bob@example.org", name: "Bob", userId: "2" }

/** Lets the time pass in which every copy asks the server so many times. */
export const exchanges = (count: number) => vi.advanceTimersByTimeAsync(count * 1_250)

/** Stands in for the account's server with one document, and can be cut off. */
export class TestServer {
  isDown = false
  /** The client id of a copy that cannot exchange edits. */
  cutOff = ""
  /** The client id of a copy that may only read. */
  reader = ""
  content: string
  state: string | null = null
  stateSeq = 0
  updates: CollabUpdate[] = []
  readonly calls: string[] = []
  readonly #present = new Map<string, CollabSyncReply["presence"][number]>()

  constructor(content = "") {
    this.content = content
    const api = async (method: string, _docId: string, body?: unknown): Promise<ApiResult> => {
      this.calls.push(method)
      const isCutOff = this.cutOff !== "" && recordOf(body).client_id === this.cutOff
      if (this.isDown || isCutOff)
        return { ok: false, error: "Could not reach the server. Check your internet connection." }
      // As over the network: nothing is shared with the caller.
      const answer = this.#answer(method, JSON.parse(JSON.stringify(body ?? null)) as never)
      return { ok: true, data: JSON.parse(JSON.stringify(answer)) }
    }
    vi.stubGlobal("pmr", { api })
  }

  get seq(): number {
    return this.updates.at(-1)?.seq ?? this.stateSeq
  }

  #answer(method: string, body: never): unknown {
    switch (method) {
      case "collabGetDoc":
        return { content: this.content }
      case "collabState":
        return {
          initialized: this.state !== null,
          state_b64: this.state,
          state_seq: this.stateSeq,
          seq: this.seq,
          updates: this.updates,
        }
      case "collabInit":
        return this.#begin(body)
      case "collabSync":
        return this.#sync(body)
      default:
        return null
    }
  }

  #begin({ state_b64 }: CollabInitRequest): unknown {
    if (this.state) return { accepted: false, state_b64: this.state, seq: this.stateSeq, state_seq: this.stateSeq }
    this.state = state_b64
    return { accepted: true, state_b64: null, seq: 0, state_seq: 0 }
  }

  #sync({ client_id, since_seq, updates, presence, leave, compact }: CollabSyncRequest): CollabSyncReply {
    for (const update_b64 of client_id === this.reader ? [] : updates)
      this.updates.push({ seq: this.seq + 1, update_b64, client_id })
    if (presence) this.#present.set(client_id, { client_id, user_email: `${client_id}@example.org`, state: presence })
    if (leave) this.#present.delete(client_id)
    const newer = this.updates.filter(({ seq }) => seq > since_seq)
    if (compact && compact.covers_seq > this.stateSeq) {
      this.updates = this.updates.filter(({ seq }) => seq > compact.covers_seq)
      this.state = compact.state_b64
      this.stateSeq = compact.covers_seq
      this.content = compact.markdown
    }
    const others = [...this.#present.values()].filter((entry) => entry.client_id !== client_id)
    return {
      seq: this.seq,
      state_seq: this.stateSeq,
      compacted: compact !== undefined,
      updates: newer,
      presence: others,
    }
  }
}
