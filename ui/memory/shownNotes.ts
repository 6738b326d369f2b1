import type { MemoryEdge, MemoryNote } from "../../common/records/memory.ts"

interface Named {
  readonly id: string
  readonly name: string
}

/** Names are unique only within a vault, so two vaults are never shown together. */
export function inVault<Item extends { readonly vaultId?: string }>(
  items: readonly Item[],
  vaultId: string | undefined,
): readonly Item[] {
  if (!vaultId) return items
  return items.filter((item) => item.vaultId === undefined || item.vaultId === vaultId)
}

/** "all", "global" and the projects that notes belong to. */
export const scopesOf = (notes: readonly MemoryNote[]): readonly string[] => [
  ...new Set(["all", "global", ...notes.map(({ scope }) => scope)]),
]

export function scopeLabel(scope: string, projects: readonly Named[], notes: readonly MemoryNote[]): string {
  if (scope === "all") return "All scopes"
  if (scope === "global") return "Global"
  const project = projects.find(({ id }) => id === scope)
  return project?.name || notes.find((note) => note.scope === scope)?.scopeName || "Project"
}

export function countLinks(edges: readonly MemoryEdge[], notes: readonly MemoryNote[]): number {
  const shown = new Set(notes.map(({ name }) => name))
  return edges.filter(({ source, target }) => shown.has(source) && shown.has(target)).length
}

/** "New note", or the first number of it that is free. */
export function freeNoteName(notes: readonly Pick<MemoryNote, "name">[]): string {
  const taken = new Set(notes.map(({ name }) => name.toLowerCase()))
  for (let number = 1; ; number++) {
    const name = number === 1 ? "New note" : `New note ${number}`
    if (!taken.has(name.toLowerCase())) return name
  }
}
