import { messageOf } from "../../common/failure.ts"
import { listOf, recordOf, textOf } from "../../common/json.ts"
import type { MirrorLinkOptions, MirrorStatus, SyncConflict, SyncPassResult } from "../../common/records/memory.ts"
import type { ApiClient } from "../api/client.ts"
import { type MemoryCloudState, readMemoryCloudState } from "./memoryCloudState.ts"
import type { PlannedOp, VaultSyncChange } from "./mirrorRecords.ts"
import { noteKey } from "./notes/noteRecord.ts"
import type { VaultRegistry } from "./registry.ts"
import type { VaultThread } from "./vaultThread.ts"

export interface MirrorServices {
  readonly registry: VaultRegistry
  readonly thread: VaultThread
  getClient(): ApiClient | null
  /** Notes here have changed. */
  notify(): void
}

const AUTO_INTERVAL_MS = 120_000
const MAX_PAGES = 25

/**
 * Keeps one vault and the account's copy of it alike. The folder stays the working copy; a pass tells the server what
 * changed here and makes the changes of other devices, page by page.
 */
export class VaultMirror {
  readonly #services: MirrorServices
  #running: Promise<SyncPassResult> | null = null
  #timer: NodeJS.Timeout | undefined
  /** Counts links and unlinks: a pass that began before one must not write over what it has set. */
  #linkNumber = 0

  constructor(services: MirrorServices) {
    this.#services = services
  }

  get isEnabled(): boolean {
    return this.#state().enabled
  }

  status(): MirrorStatus {
    const { enabled, vaultId, orgId, slug, device, lastSyncAt, lastError, cursor, shadow } = this.#state()
    return {
      ...{ enabled, vaultId, orgId, slug, device, lastSyncAt, lastError, cursor },
      trackedNotes: Object.keys(shadow).length,
      signedIn: this.#services.getClient()?.isSignedIn() ?? false,
      localVaultId: this.#services.registry.read().cloudVaultId,
    }
  }

  /** Links a vault to the account's, or to a team's. The first pass puts the notes of both sides together. */
  async linkVault({ localVaultId, orgId = null, slug = "default", name = "Memory" }: MirrorLinkOptions) {
    const vault = await this.#client().memoryCreateVault({ org_id: orgId, slug, name })
    this.#linkNumber += 1
    const { registry } = this.#services
    const isKnown = registry.read().vaults.some(({ id }) => id === localVaultId)
    const { device } = readMemoryCloudState({})
    const vaultId = textOf(recordOf(vault).id)
    // One write: the bookkeeping of one vault must never meet the notes of another.
    registry.change({
      ...(isKnown && { cloudVaultId: localVaultId }),
      cloud: { enabled: true, vaultId, orgId, slug, cursor: 0, shadow: {}, device, lastError: null },
    })
    this.startAuto()
    await this.#running
    return { vault, sync: await this.syncNow() }
  }

  /** No note is deleted, here or on the server. */
  unlinkVault(): void {
    this.stop()
    this.#linkNumber += 1
    this.#keep({ enabled: false, cursor: 0, shadow: {}, waiting: [], folder: undefined })
  }

  /** Follows the server from now on, when a vault is linked. */
  startAuto(): void {
    this.stop()
    if (this.isEnabled) this.#timer = setInterval(() => void this.syncNow(), AUTO_INTERVAL_MS).unref()
  }

  stop(): void {
    clearInterval(this.#timer)
  }

  /** One pass. Callers that come while one runs share it. Never throws. */
  syncNow(): Promise<SyncPassResult> {
    this.#running ??= this.#syncOnce()
      .catch((error): SyncPassResult => {
        const failure = messageOf(error)
        this.#keepQuietly({ lastError: failure, lastErrorAt: Date.now() })
        return { ok: false, error: failure }
      })
      .finally(() => {
        this.#running = null
      })
    return this.#running
  }

  async #syncOnce(): Promise<SyncPassResult> {
    const state = this.#state()
    if (!state.enabled || !state.vaultId) return { ok: false, error: "This vault is not linked to the cloud." }
    const linkNumber = this.#linkNumber
    const client = this.#client()
    const { registry, thread, notify } = this.#services
    const place = registry.vaultDef(registry.read().cloudVaultId)!
    const plan = await thread.call("planPush", [place, state.shadow, state.folder])
    if (!plan) throw new Error(`The folder ${place.path} cannot be reached.`)

    let { shadow } = plan
    let waiting = plan.startsOver ? [] : state.waiting
    let cursor = plan.startsOver ? 0 : state.cursor
    let pushed: Readonly<Record<string, string>> = {}
    let applied = 0
    let pushedCount = 0
    const conflicts: SyncConflict[] = []

    for (let page = 0; page < MAX_PAGES; page++) {
      const answer = recordOf(
        await client.memorySync(state.vaultId, {
          since_seq: cursor,
          // Only once: later pages bring changes that the notes here do not show yet.
          ops: page === 0 ? plan.ops.map(({ op }) => op) : [],
          on_conflict: "fork",
          device: state.device,
        }),
      )
      if (page === 0) {
        const results = listOf(answer.results).map(readResult)
        pushed = takenOps(plan.ops, results)
        pushedCount = results.filter(({ status }) => status === "created" || status === "updated").length
        conflicts.push(...results.flatMap(conflictsOf))
      }
      if (linkNumber !== this.#linkNumber) break
      const changes = listOf(answer.changes) as readonly VaultSyncChange[]
      const isNewer = new Set(changes.map(({ id }) => id))
      const due = [...waiting.filter(({ id }) => !isNewer.has(id)), ...changes]
      const pulled = await thread.call("applyChanges", [place, due, shadow, pushed])
      applied += pulled.applied
      ;({ shadow, waiting } = pulled)
      cursor = Number(answer.change_seq) || cursor
      if (linkNumber !== this.#linkNumber) break
      const { folder } = plan
      this.#keep({ cursor, shadow, waiting, folder, lastSyncAt: Date.now(), device: state.device })
      if (answer.has_more !== true) break
    }
    if (applied > 0) notify()
    return { ok: true, applied, pushed: pushedCount, conflicts, cursor }
  }

  #client(): ApiClient {
    const client = this.#services.getClient()
    if (!client) throw new Error("The account client is not ready yet.")
    if (!client.isSignedIn()) throw new Error("Sign in to sync your memory vault.")
    return client
  }

  #state(): MemoryCloudState {
    return readMemoryCloudState(this.#services.registry.readFile().cloud)
  }

  #keep(fields: Readonly<Record<string, unknown>>): void {
    const { registry } = this.#services
    registry.change({ cloud: { ...recordOf(registry.readFile().cloud), ...fields } })
  }

  #keepQuietly(fields: Readonly<Record<string, unknown>>): void {
    try {
      this.#keep(fields)
    } catch {
      // The caller is told of the failure itself.
    }
  }
}

interface VaultOpResult {
  readonly name: string
  readonly status: string
  readonly error: string | null
  readonly copy: string
}

function readResult(value: unknown): VaultOpResult {
  const { name, status, error, conflict_copy } = recordOf(value)
  return { name: textOf(name), status: textOf(status), error: textOf(error) || null, copy: textOf(conflict_copy) }
}

function conflictsOf({ name, status, error, copy }: VaultOpResult): readonly SyncConflict[] {
  return [
    ...(status === "conflict" || status === "error" ? [{ name, status, error } as const] : []),
    ...(copy ? [{ name, status: "forked", copy } as const] : []),
  ]
}

/** By the notes' keys, what the server now knows that they are here. What it refused to take it does not know. */
function takenOps(ops: readonly PlannedOp[], results: readonly VaultOpResult[]): Readonly<Record<string, string>> {
  const refused = new Set(results.filter(({ status }) => status === "error").map(({ name }) => noteKey(name)))
  const taken = ops.filter(({ op }) => !refused.has(noteKey(op.name)))
  return Object.fromEntries(taken.map(({ key, hash }) => [key, hash]))
}
