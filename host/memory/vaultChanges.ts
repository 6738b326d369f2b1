import { existsSync, mkdirSync } from "node:fs"
import { join, resolve } from "node:path"
import type { VaultEntry, VaultRegistry } from "./registry.ts"

let idCount = 0

const newVaultId = (): string => `v${Date.now().toString(36)}${(idCount++).toString(36)}`

const FOLDER_TAKEN = "Another vault already uses that folder."

/** Makes a vault in a folder of its own, or of the notes in a given folder. */
export function addVault(registry: VaultRegistry, dataFolder: string, name: string, path: string): VaultEntry {
  const { vaults } = registry.read()
  const shownName = name.trim() || "Memory"
  const folder = path.trim() || freeFolder(join(dataFolder, "memory-vaults", slugOf(shownName)), vaults)
  if (vaults.some((vault) => isSameFolder(vault.path, folder))) throw new Error(FOLDER_TAKEN)
  const removed = registry.removedVaults()
  // Whatever names the notes of a folder that comes back finds them again: what was typed, and copies in the cloud.
  const known = existsSync(folder) ? removed.find((vault) => isSameFolder(vault.path, folder)) : undefined
  mkdirSync(folder, { recursive: true })
  const vault = { id: known?.id ?? newVaultId(), name: shownName, path: folder }
  const removedVaults = removed.filter(({ path }) => !isSameFolder(path, folder))
  registry.change({ vaults: [...vaults, vault], removedVaults })
  return vault
}

export function renameVault(registry: VaultRegistry, id: string, name: string): void {
  const shownName = name.trim()
  if (!shownName) throw new Error("A vault needs a name.")
  const { vaults } = registry.read()
  findEntry(vaults, id)
  registry.change({ vaults: vaults.map((vault) => (vault.id === id ? { ...vault, name: shownName } : vault)) })
}

/** Called once a vault can be taken from its folder, before it is. */
type LetGo = (vault: VaultEntry) => void

/** The folder and its notes stay. */
export function removeVault(registry: VaultRegistry, id: string, letGo: LetGo): void {
  const { vaults, cloudVaultId } = registry.read()
  if (vaults.length < 2) throw new Error("Keep at least one memory vault.")
  const removed = findEntry(vaults, id)
  const others = vaults.filter((vault) => vault !== removed)
  letGo(removed)
  registry.change({
    vaults: others,
    cloudVaultId: cloudVaultId === id ? others[0]!.id : cloudVaultId,
    removedVaults: [...registry.removedVaults(), removed],
  })
}

/** Points a vault, or the first one, at another folder. Answers its id. */
export function moveVault(registry: VaultRegistry, folder: string, vaultId: string | undefined, letGo: LetGo): string {
  if (!folder) throw new Error("No folder given.")
  const { vaults } = registry.read()
  const moved = findEntry(vaults, vaultId || vaults[0]!.id)
  if (vaults.some((vault) => vault !== moved && isSameFolder(vault.path, folder))) throw new Error(FOLDER_TAKEN)
  mkdirSync(folder, { recursive: true })
  letGo(moved)
  registry.change({
    vaults: vaults.map((vault) => (vault === moved ? { ...vault, path: folder } : vault)),
    // Older versions of the application look for their only vault here.
    ...(moved === vaults[0] && { vaultPath: folder }),
  })
  return moved.id
}

function findEntry(vaults: readonly VaultEntry[], id: string): VaultEntry {
  const found = vaults.find((vault) => vault.id === id)
  if (!found) throw new Error("No such vault.")
  return found
}

const isSameFolder = (a: string, b: string): boolean => resolve(a) === resolve(b)

const slugOf = (name: string): string =>
  name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, 48) || "vault"

function freeFolder(wanted: string, vaults: readonly VaultEntry[]): string {
  for (let number = 1; ; number++) {
    const folder = number === 1 ? wanted : `${wanted}-${number}`
    if (!existsSync(folder) && !vaults.some((vault) => isSameFolder(vault.path, folder))) return folder
  }
}
