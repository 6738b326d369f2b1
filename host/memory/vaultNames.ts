import type { VaultEntry } from "./registry.ts"

const folded = (text: string) => text.trim().toLowerCase()

/** "Notes (Work/Notes)" where another vault is called "Notes" too: as much of the folder as tells them apart. */
export function shownVaultName({ id, name, path }: VaultEntry, vaults: readonly VaultEntry[]): string {
  const others = vaults.filter((other) => other.id !== id && folded(other.name) === folded(name))
  if (others.length === 0) return name
  const folders = path.split(/[\\/]/).filter(Boolean)
  const endOf = (count: number) => folders.slice(-count).join("/")
  const isOnlyOne = (end: string) =>
    !others.some((other) => `/${folded(other.path).replaceAll("\\", "/")}`.endsWith(`/${folded(end)}`))
  let count = 2
  while (count < folders.length && !isOnlyOne(endOf(count))) count++
  return `${name} (${endOf(count)})`
}
