import { folderApart } from "../../common/folderApart.ts"
import type { VaultEntry } from "./registry.ts"

const folded = (text: string) => text.trim().toLowerCase()

/** "Notes (Work/Notes)" where another vault is called "Notes" too. */
export function shownVaultName({ id, name, path }: VaultEntry, vaults: readonly VaultEntry[]): string {
  const others = vaults.filter((other) => other.id !== id && folded(other.name) === folded(name))
  if (others.length === 0) return name
  const places = others.map((other) => other.path)
  return `${name} (${folderApart(path, places)})`
}
