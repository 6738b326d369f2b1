import type { VaultMirror } from "./memoryCloud.ts"
import type { VaultPlace } from "./notes/vaultFolder.ts"
import type { VaultRegistry } from "./registry.ts"
import type { VaultThread } from "./vaultThread.ts"
import { VaultWatchers } from "./watchers.ts"

interface VaultParts {
  readonly registry: VaultRegistry
  readonly thread: VaultThread
  readonly mirror: VaultMirror
  /** Tells the page. */
  notify(): void
}

const AFTER_SAVE_MS = 4000
/** Somebody who types in another editor saves often. */
const AFTER_EDIT_ELSEWHERE_MS = 10_000

/** The vaults in use: their folders are watched, and changes reach the page and the account. */
export class OpenVaults {
  readonly #parts: VaultParts
  readonly #watchers = new VaultWatchers((place) => void this.#readAgain(place))
  #syncTimer: NodeJS.Timeout | undefined

  constructor(parts: VaultParts) {
    this.#parts = parts
  }

  /** The vaults that a caller may use, for the next call of the thread. */
  open(vaultIds: readonly string[] | undefined): readonly VaultPlace[] {
    const places = this.#parts.registry.vaultsFor(vaultIds)
    for (const place of places) this.#watchers.startWatcher(place)
    return places
  }

  /** The one vault that is meant; see `VaultRegistry.find`. */
  openOne(vaultId: string | undefined): VaultPlace | undefined {
    const place = this.#parts.registry.vaultDef(vaultId)
    if (place) this.#watchers.startWatcher(place)
    return place
  }

  /** Before a vault is removed or moved. The next use opens it again. */
  close({ id, path }: Pick<VaultPlace, "id" | "path">): void {
    this.#watchers.release(id)
    void this.#parts.thread.call("close", [path]).catch(() => {})
  }

  closeAll(): void {
    this.#watchers.releaseAll()
    clearTimeout(this.#syncTimer)
  }

  /** After a note was saved or deleted here. */
  tellChanged(vaultId: string): void {
    this.#parts.notify()
    this.#scheduleCloudSync(vaultId, AFTER_SAVE_MS)
  }

  async #readAgain(place: VaultPlace): Promise<void> {
    // Its own files and the catalog change the folder too.
    const hasChanged = await this.#parts.thread.call("scan", [place]).catch(() => false)
    if (!hasChanged) return
    this.#parts.notify()
    this.#scheduleCloudSync(place.id, AFTER_EDIT_ELSEWHERE_MS)
  }

  /** Many changes in a row become one pass. */
  #scheduleCloudSync(vaultId: string, delayMs: number): void {
    const { mirror, registry } = this.#parts
    if (!mirror.isEnabled || vaultId !== registry.read().cloudVaultId) return
    clearTimeout(this.#syncTimer)
    this.#syncTimer = setTimeout(() => void mirror.syncNow(), delayMs).unref()
  }
}
