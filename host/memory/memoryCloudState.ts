import { hostname } from "node:os"
import { isRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import type { Shadow, VaultSyncChange } from "./mirrorRecords.ts"

/** How far a vault and the server agree, as the registry file keeps it. */
export interface MemoryCloudState {
  readonly enabled: boolean
  /** The server's id of the vault. */
  readonly vaultId: string | null
  readonly orgId: string | null
  readonly slug: string | null
  /** The server's count of changes up to which they have been made here. */
  readonly cursor: number
  readonly shadow: Shadow
  /** The folder that the shadow describes; see `folderIdentity`. */
  readonly folder: string | undefined
  /** Changes that could not be made here yet. */
  readonly waiting: readonly VaultSyncChange[]
  readonly device: string
  readonly lastSyncAt: number | null
  readonly lastError: string | null
}

export function readMemoryCloudState(cloud: unknown): MemoryCloudState {
  const fields = recordOf(cloud)
  const textOrNull = (value: unknown) => textOf(value) || null
  return {
    enabled: fields.enabled === true && textOf(fields.vaultId) !== "",
    vaultId: textOrNull(fields.vaultId),
    orgId: textOrNull(fields.orgId),
    slug: textOrNull(fields.slug),
    cursor: typeof fields.cursor === "number" ? fields.cursor : 0,
    // Only the mirror writes these two, whole, and the file is replaced at once.
    shadow: (isRecord(fields.shadow) ? fields.shadow : {}) as Shadow,
    waiting: listOf(fields.waiting) as readonly VaultSyncChange[],
    folder: textOf(fields.folder) || undefined,
    device: (textOf(fields.device) || hostname() || "this device").slice(0, 64),
    lastSyncAt: typeof fields.lastSyncAt === "number" ? fields.lastSyncAt : null,
    lastError: textOrNull(fields.lastError),
  }
}
