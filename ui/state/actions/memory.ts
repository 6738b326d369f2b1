import type { HostResult } from "../../../common/records/account.ts"
import type { MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"
import type { Slice } from "../slice.ts"

export interface MemoryActions {
  loadMemory: () => Promise<void>
  loadMemoryVaults: () => Promise<void>
  createMemoryVault: (name: string, path?: string) => Promise<HostResult<{ id: string }>>
  renameMemoryVault: (vaultId: string, name: string) => Promise<HostResult>
  removeMemoryVault: (vaultId: string) => Promise<HostResult>
  /** Asks for a folder. A cancelled dialog answers an empty error. */
  addMemoryVaultFolder: () => Promise<HostResult<{ id: string }>>
  pickMemoryVault: (vaultId: string) => Promise<void>
  openMemoryVault: (vaultId: string) => Promise<void>
  /** Without a vault id, from the default vault. */
  readMemoryNote: (name: string, vaultId?: string) => Promise<(MemoryNote & { readonly content: string }) | null>
  saveMemoryNote: (note: MemoryNoteInput) => Promise<HostResult<{ name: string }>>
  deleteMemoryNote: (name: string, vaultId?: string) => Promise<void>
  uploadMemoryNoteToCloud: (name: string, vaultId?: string) => Promise<HostResult>
}

export const memoryActions: Slice<MemoryActions> = () => ({}) as MemoryActions
