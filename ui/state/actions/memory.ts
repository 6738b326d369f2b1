import type { HostResult } from "../../../common/records/account.ts"
import type { MemoryNote, MemoryNoteInput } from "../../../common/records/memory.ts"
import { hasServerApi } from "../../account/callServer.ts"
import { getBridge } from "../../bridge.ts"
import { withFields } from "../changes.ts"
import { tellNewNames, uploadNote } from "../cloud/cloudNotes.ts"
import { inCloudTurn } from "../cloud/exchangeText.ts"
import { lastPathPart, pickFolder } from "../folders.ts"
import { backfillChatVaults } from "../newChat.ts"
import { answered, quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import type { WorkspaceState } from "../workspaceState.ts"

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
  uploadMemoryNoteToCloud: (name: string, vaultId: string) => Promise<HostResult>
}

let lastLoad = 0

export const memoryActions: Slice<MemoryActions> = (set, get) => ({
  async loadMemoryVaults() {
    const vaults = await quietly(getBridge()?.memory?.vaults?.())
    if (!vaults?.length) return
    set((state) => ({ memoryVaults: vaults, chats: backfillChatVaults({ ...state, memoryVaults: vaults }) }))
  },

  async loadMemory() {
    const load = ++lastLoad
    await get().loadMemoryVaults()
    const { memory } = getBridge() ?? {}
    const vaultIds = get().memoryVaults.map(({ id }) => id)
    const loaded = await quietly(Promise.all([memory?.list?.(vaultIds), memory?.config?.()]))
    // It may lack a note that was made meanwhile, whose drawer is open.
    if (load !== lastLoad) return
    const [listed, config] = loaded ?? []
    set({ memoryNotes: listed?.notes ?? [], memoryEdges: listed?.edges ?? [], memoryConfig: config ?? null })
  },

  async createMemoryVault(name, path) {
    const create = getBridge()?.memory?.createVault
    if (!create) return { ok: false, error: "Memory vaults need the desktop app or a signed-in account." }
    const made = await answered(create(path ? { name, path } : { name }))
    if (!made?.ok) return { ok: false, error: made?.error || "Could not create the vault." }
    await get().loadMemory()
    get().logEvent("setting_changed", `Created memory vault "${name}"`)
    return { ok: true, id: made.vault.id }
  },

  async renameMemoryVault(vaultId, name) {
    const rename = getBridge()?.memory?.renameVault
    if (!rename) return { ok: false, error: "Not available here." }
    const renamed = await answered(rename(vaultId, name))
    if (!renamed?.ok) return { ok: false, error: renamed?.error || "Could not rename the vault." }
    await get().loadMemory()
    return { ok: true }
  },

  async removeMemoryVault(vaultId) {
    const remove = getBridge()?.memory?.removeVault
    if (!remove) return { ok: false, error: "Not available here." }
    const removed = await answered(remove(vaultId))
    if (!removed?.ok) return { ok: false, error: removed?.error || "Could not remove the vault." }
    set((state) => withoutVault(state, vaultId))
    await get().loadMemory()
    await get().saveLayout()
    return { ok: true }
  },

  async addMemoryVaultFolder() {
    if (!getBridge()?.pickFolder) return { ok: false, error: "Pick a folder in the desktop app." }
    const folder = await pickFolder()
    if (!folder) return { ok: false, error: "" }
    return get().createMemoryVault(lastPathPart(folder) || "Memory", folder)
  },

  async pickMemoryVault(vaultId) {
    const folder = await pickFolder()
    if (!folder) return
    await quietly(getBridge()?.memory?.setVaultPath?.(folder, vaultId))
    await get().loadMemory()
  },

  async openMemoryVault(vaultId) {
    await quietly(getBridge()?.memory?.openVault?.(vaultId))
  },

  async readMemoryNote(name, vaultId) {
    return (await quietly(getBridge()?.memory?.read?.(name, vaultId))) ?? null
  },

  async saveMemoryNote(note) {
    // Other programs keep notes without a text, which can still get tags and a name.
    const known = get().memoryNotes.find(
      ({ name, vaultId }) => name === (note.prevName ?? note.name) && (!note.vaultId || vaultId === note.vaultId),
    )
    if (!note.name?.trim() || (!note.content?.trim() && known?.bytes !== 0)) {
      return { ok: false, error: "A note needs a name and some content." }
    }
    const answer = await answered(getBridge()?.memory?.save?.(note))
    if (!answer?.ok) return { ok: false, error: answer?.error || "Save failed." }
    const { meta } = answer
    const name = meta?.name || note.name
    if (note.prevName) void quietly(inCloudTurn(() => tellNewNames(get)))
    // The whole list follows when the host tells of the change.
    if (meta) set(({ memoryNotes }) => ({ memoryNotes: withNote(memoryNotes, meta, note.prevName) }))
    get().logEvent("memory_saved", `Saved memory "${name}"`)
    return { ok: true, name }
  },

  async deleteMemoryNote(name, vaultId) {
    await quietly(getBridge()?.memory?.remove?.(name, vaultId))
    void quietly(inCloudTurn(() => tellNewNames(get)))
    await get().loadMemory()
  },

  async uploadMemoryNoteToCloud(name, vaultId) {
    if (!hasServerApi()) return { ok: false, error: "Not running in the desktop app." }
    const uploaded = await answered(
      inCloudTurn(() => uploadNote(get, name, vaultId)).then(() => ({ ok: true }) as const),
    )
    if (!uploaded?.ok) return { ok: false, error: uploaded?.error ?? "" }
    await get().loadCloudDocs()
    return { ok: true }
  },
})

function withNote(notes: readonly MemoryNote[], note: MemoryNote, prevName = note.name): readonly MemoryNote[] {
  const isReplaced = ({ name, vaultId }: MemoryNote) =>
    vaultId === note.vaultId && (name === note.name || name === prevName)
  return [note, ...notes.filter((one) => !isReplaced(one))]
}

/** Takes a vault out of every choice. A choice that is left empty counts as not made, so the default applies again. */
function withoutVault({ chats, settings }: WorkspaceState, vaultId: string): Partial<WorkspaceState> {
  const without = (ids: readonly string[] | undefined) => {
    const left = ids?.filter((id) => id !== vaultId)
    return left?.length ? left : undefined
  }
  const changed = Object.values(chats).filter((chat) => chat.memoryVaultIds?.includes(vaultId))
  const repaired = changed.map((chat) => [chat.id, withFields(chat, { memoryVaultIds: without(chat.memoryVaultIds) })])
  const defaults = settings.defaultMemoryVaultIds
  return {
    chats: changed.length > 0 ? { ...chats, ...Object.fromEntries(repaired) } : chats,
    settings: defaults?.includes(vaultId)
      ? withFields(settings, { defaultMemoryVaultIds: without(defaults) })
      : settings,
  }
}
