import type { HostResult } from "../records/account.ts"
import type {
  CloudNote,
  CloudNotes,
  MemoryConfig,
  MemoryEdge,
  MemoryNote,
  MemoryNoteInput,
  MemoryRecall,
  MemoryRecallRequest,
  MemorySearchHit,
  MemorySearchRequest,
  MemoryVault,
  MirrorLinkOptions,
  MirrorStatus,
  SyncPassResult,
} from "../records/memory.ts"
import { request, subscription } from "./kinds.ts"

export const memory = {
  memory: {
    vaults: request<() => readonly MemoryVault[]>(),
    createVault:
      request<(input: { readonly name?: string; readonly path?: string }) => HostResult<{ vault: MemoryVault }>>(),
    renameVault: request<(id: string, name: string) => HostResult>(),
    removeVault: request<(id: string) => HostResult<{ cloudUnlinked: boolean }>>(),
    list: request<
      (vaultIds?: readonly string[]) => { readonly notes: readonly MemoryNote[]; readonly edges: readonly MemoryEdge[] }
    >(),
    read: request<(name: string, vaultId?: string) => (MemoryNote & { readonly content: string }) | null>(),
    save: request<(input: MemoryNoteInput) => HostResult<{ meta: MemoryNote }>>(),
    remove: request<(name: string, vaultId?: string) => HostResult>(),
    cloudNotes: request<() => CloudNotes>(),
    setCloudNote: request<(documentId: string, note: CloudNote) => void>(),
    search: request<(query: MemorySearchRequest) => readonly MemorySearchHit[]>(),
    recall: request<(query: MemoryRecallRequest) => MemoryRecall>(),
    config: request<() => MemoryConfig>(),
    setVaultPath:
      request<
        (path: string, vaultId?: string) => HostResult<{ vaultPath: string; vaultId: string; cloudUnlinked: boolean }>
      >(),
    openVault: request<(vaultId?: string) => boolean>(),
    cloudStatus: request<() => MirrorStatus | { readonly enabled: false }>(),
    cloudLink: request<(options?: MirrorLinkOptions) => HostResult<{ vault: unknown; sync: SyncPassResult }>>(),
    cloudUnlink: request<() => HostResult>(),
    cloudSync: request<() => SyncPassResult>(),
  },
  onMemoryChanged: subscription(),
}
