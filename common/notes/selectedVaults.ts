// What a tool call says of vaults and notes, read against the vaults that its chat has selected. No other vault exists for
// the model, and none is picked for it: a guess could be another client's.

interface NamedVault {
  readonly id: string
  readonly name: string
}

const NO_VAULTS =
  "This chat has no memory vaults selected, so it has no memory to read or write. Do not retry - carry on without it, and if the memory mattered, tell the user they can tick a vault in the vault menu at the top of the chat."

export const vaultList = (vaults: readonly NamedVault[]): string => vaults.map(({ name }) => `"${name}"`).join(", ")

/** The vault that the call names, or all selected ones. Throws what the model is told. */
export function calledVaults<Vault extends NamedVault>(selected: readonly Vault[], wanted: string): readonly Vault[] {
  if (selected.length === 0) throw new Error(NO_VAULTS)
  const called = wanted.trim().toLowerCase()
  if (!called) return selected
  const matched = selected.filter(({ id, name }) => name.toLowerCase() === called || id.toLowerCase() === called)
  if (matched.length === 1) return matched
  const begun = selected.filter(({ name }) => name.toLowerCase().startsWith(called))
  if (begun.length === 1) return begun
  throw new Error(`This chat has no memory vault called "${wanted}". Selected vaults: ${vaultList(selected)}.`)
}

/** The one vault that has the note, of those `found` with a note of this name. Throws what the model is told. */
export function vaultOfNote<Vault extends NamedVault>(
  verb: "read" | "update" | "delete" | "upload",
  name: string,
  called: readonly Vault[],
  found: readonly Vault[],
): Vault {
  const [first, ...others] = found
  if (!first) {
    const where = called.length > 1 ? `any selected vault (${vaultList(called)})` : vaultList(called)
    const advice = verb === "update" ? " — use save_memory to create it, or search_memory to find the right name." : "."
    throw new Error(`No memory note named "${name}" in ${where}${advice}`)
  }
  if (others.length === 0) return first
  throw new Error(
    `"${name}" exists in ${found.length} selected vaults (${vaultList(found)}) — pass \`vault\` to say which one to ${verb}.`,
  )
}
