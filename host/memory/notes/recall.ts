import type { MemoryRecall, NoteType } from "../../../common/records/memory.ts"
import { pinnedThenNewest } from "./catalog.ts"
import { type NoteRecord, noteKey } from "./noteRecord.ts"
import { type Candidate, rankNotes } from "./rankNotes.ts"
import type { VaultPlace } from "./vaultFolder.ts"

/** A note and the vault that it is in. */
export interface VaultNote extends Candidate {
  readonly vault: VaultPlace
}

const DEFAULT_BUDGET = 1500
const MAX_INDEX_TOKENS = 1000
const INDEX_SHARE = 0.6
/** Of "- [[x]] (fact)" and its line feed. */
const MIN_LINE_TOKENS = 4
const MOST_HITS = 3
const MAX_BODY_LENGTH = 1200

const approxTokens = (text: string): number => Math.ceil(text.length / 4)

/**
 * What the model is reminded of on a turn, within one budget for all vaults: a line for each note, as many as fit, and
 * the texts of the pinned notes and of the few that suit the message best. Several vaults are told apart by name.
 */
export function buildRecall(
  candidates: readonly VaultNote[],
  query: string,
  budgetTokens = DEFAULT_BUDGET,
  showVault = false,
): Omit<MemoryRecall, "vaults"> {
  if (candidates.length === 0) return { index: "", recalled: "", count: 0 }
  const budget = Math.max(0, budgetTokens || DEFAULT_BUDGET)
  const vaultTag = ({ vault }: VaultNote) => (showVault ? `, ${vault.name}` : "")
  const index = indexLines(candidates, Math.min(MAX_INDEX_TOKENS, INDEX_SHARE * budget), vaultTag).join("\n")
  const recalled = bodies(candidates, query, budget - approxTokens(index), vaultTag).join("\n\n")
  return { index, recalled, count: candidates.length }
}

type VaultTag = (candidate: VaultNote) => string

function indexLines(candidates: readonly VaultNote[], cap: number, vaultTag: VaultTag): readonly string[] {
  const lines: string[] = []
  let cost = 0
  for (const candidate of firstOf(candidates, Math.ceil(cap / MIN_LINE_TOKENS) + 1)) {
    const { name, type, pinned, excerpt } = candidate.note
    const line = `- [[${name}]] (${type}${pinned ? ", pinned" : ""}${vaultTag(candidate)})${excerpt && ` — ${excerpt}`}`
    cost += approxTokens(`${line}\n`)
    if (cost > cap) break
    lines.push(line)
  }
  const left = candidates.length - lines.length
  return left > 0 ? [...lines, `- …and ${left} more — use search_memory`] : lines
}

/** Pinned ones, then the newest. Only as many as may fit are put in order. */
function firstOf(candidates: readonly VaultNote[], count: number): readonly VaultNote[] {
  const times = Float64Array.from(candidates, ({ note }) => note.updated).sort()
  const oldest = times.at(-count) ?? Number.NEGATIVE_INFINITY
  return candidates
    .filter(({ note }) => note.pinned || note.updated >= oldest)
    .sort((a, b) => pinnedThenNewest(a.note, b.note))
}

function bodies(
  candidates: readonly VaultNote[],
  query: string,
  budget: number,
  vaultTag: VaultTag,
): readonly string[] {
  const blocks: string[] = []
  let left = budget
  const take = (candidate: VaultNote): boolean => {
    const { name, type, content } = candidate.note
    const block = `### ${name} (${type}${vaultTag(candidate)})\n${shortened(content)}`
    const cost = approxTokens(`${block}\n\n`)
    if (cost > left) return false
    left -= cost
    blocks.push(block)
    return true
  }
  const pinned = candidates.filter(({ note }) => note.pinned).sort((a, b) => byImportance(a.note, b.note))
  // A pinned note that is too long must not keep the shorter ones after it away.
  for (const candidate of pinned) take(candidate)
  const chosen = new Set(pinned.map(identity))
  const hits = rankNotes(candidates, query, pinned.length + MOST_HITS).map(({ candidate }) => candidate)
  hits
    .filter((hit) => !chosen.has(identity(hit)))
    .slice(0, MOST_HITS)
    .every(take)
  return blocks
}

/** Two vaults may have notes of the same name. */
const identity = ({ vault, note }: VaultNote): string => `${vault.id}\n${noteKey(note.name)}`

const TYPE_ORDER: readonly NoteType[] = ["metric", "dataset", "entity", "decision"]

function byImportance(a: NoteRecord, b: NoteRecord): number {
  const place = ({ type }: NoteRecord) => TYPE_ORDER.indexOf(type) + 1 || TYPE_ORDER.length + 1
  return place(a) - place(b) || b.updated - a.updated
}

function shortened(content: string): string {
  if (content.length <= MAX_BODY_LENGTH) return content
  return `${content.slice(0, MAX_BODY_LENGTH)}\n…(truncated — use read_memory for the rest)`
}
