import { isSame } from "../isSame.ts"
import { mergeLists, mergeValues } from "../mergeLists.ts"
import { type Chat, type ChatArtifact, type ChatMessage, MODEL_ONLY_ATTACHMENT_FIELDS } from "../records/chat.ts"
import { sinceClear } from "./sinceClear.ts"

/** What only the page holds that has made it. It is neither stored nor sent, so no copy differs by it. */
export const unstored: ReadonlySet<string> = new Set([...MODEL_ONLY_ATTACHMENT_FIELDS, "picture"])

/**
 * Brings two copies of a chat together. `base`, where it is known, is the copy that both began from.
 *
 * Nothing that was said in either copy is lost, and each other field comes from the copy in which it was changed last.
 * Whoever merges the same copies, in whatever order, gets the same chat. The answer is `ours` itself when it holds all
 * that counts, and has the `updatedAt` of `theirs` only when it says what `theirs` says, or when no change of ours has
 * moved that time. A chat that neither copy was gets a later time than both, so that it reaches everybody.
 */
export function mergeChats(ours: Chat, theirs: Chat, base?: Chat): Chat {
  if (ours === theirs || theirs === base) return ours
  const sides = { ours, theirs, base }
  const messages = mergeLists(ours.messages, theirs.messages, base?.messages, furtherMessage, isSameStored)
  const artifacts = mergeLists(ours.artifacts, theirs.artifacts, base?.artifacts, laterArtifact, isSameStored)
  const merged: Record<string, unknown> = { ...ours, messages, artifacts }
  for (const key of new Set([...Object.keys(ours), ...Object.keys(theirs)]) as Set<keyof Chat>) {
    if (key === "messages" || key === "artifacts" || key === "updatedAt") continue
    const value = mergeField(key, sides, messages)
    if (value === undefined) delete merged[key]
    else merged[key] = value
  }
  // All of its fields come from one chat or the other.
  const chat = merged as unknown as Chat
  const updatedAt = timeOf(chat, sides)
  return updatedAt === ours.updatedAt && holdsAllOf(chat, ours) ? ours : { ...chat, updatedAt }
}

interface Sides {
  readonly ours: Chat
  readonly theirs: Chat
  readonly base: Chat | undefined
}

function timeOf(merged: Chat, { ours, theirs, base }: Sides): number {
  const lead = ours.updatedAt - theirs.updatedAt
  const latest = Math.max(ours.updatedAt, theirs.updatedAt)
  const [isOurs, isTheirs] = [holdsAllOf(merged, ours), holdsAllOf(merged, theirs)]
  if ((isOurs && isTheirs) || (isOurs && lead > 0) || (isTheirs && lead < 0)) return latest
  // Some changes, such as that of the model, leave the time alone: they are no reason to send the chat around.
  const isTimed = ours.updatedAt !== base?.updatedAt && theirs.updatedAt !== base?.updatedAt
  const isSaid = (lead >= 0 && saysAllOf(merged, ours)) || (lead <= 0 && saysAllOf(merged, theirs))
  return isSaid && !isTimed ? latest : latest + 1
}

const holdsAllOf = (merged: Chat, chat: Chat) => isSameStored({ ...merged, updatedAt: chat.updatedAt }, chat)

const saysAllOf = ({ messages, artifacts }: Chat, chat: Chat) =>
  isSameStored(messages, chat.messages) && isSameStored(artifacts, chat.artifacts)

const sharingFields: ReadonlySet<keyof Chat> = new Set([
  "sharedDocId",
  "sharedRole",
  "sharedOwner",
  "sharedAccountId",
  "sharedAuthors",
])

/** Whether one copy became shared while something was written in the other, which only the user was to read. */
function isWrittenUnshared({ ours, theirs, base }: Sides): boolean {
  if (base?.sharedDocId || Boolean(ours.sharedDocId) === Boolean(theirs.sharedDocId)) return false
  const [shared, other] = ours.sharedDocId ? [ours, theirs] : [theirs, ours]
  const known = new Set([...shared.messages, ...(base?.messages ?? [])].map(({ id }) => id))
  return other.messages.some(({ id }) => !known.has(id))
}

/** Stands for what a field was in a base that nobody knows: no value is the same. */
const UNKNOWN = Symbol("unknown")

function mergeField(key: keyof Chat, sides: Sides, messages: readonly ChatMessage[]): unknown {
  const { ours, theirs, base } = sides
  if (sharingFields.has(key) && isWrittenUnshared(sides)) return undefined
  // A title that the user has given stays, whatever a model makes of the chat meanwhile.
  const byUser = key === "title" ? Number(ours.titleSetByUser ?? false) - Number(theirs.titleSetByUser ?? false) : 0
  const later = () => {
    const lead = byUser || ours.updatedAt - theirs.updatedAt || byText(ours[key], theirs[key])
    return lead > 0 ? ours[key] : theirs[key]
  }
  const value = mergeValues<unknown>(ours[key], theirs[key], base ? base[key] : UNKNOWN, later, isSameStored)
  if (key !== "compaction" && key !== "cliHistoryCutoff") return value
  const holders = [ours, theirs].filter((side) => isSame(side[key], value))
  return moved(key, value, holders, messages)
}

/**
 * Places in the list of messages move with what the other copy has put before them: no summary tells of that. But what
 * was cleared stays so, and all that now stands before its end goes with it.
 */
function moved(
  key: "compaction" | "cliHistoryCutoff",
  value: unknown,
  holders: readonly Chat[],
  merged: readonly ChatMessage[],
): unknown {
  const { compaction, cliHistoryCutoff } = holders[0]!
  const place = key === "compaction" ? compaction?.through : cliHistoryCutoff
  if (place === undefined) return value
  const before = new Set(holders.flatMap(({ messages }) => messages.slice(0, place).map(({ id }) => id)))
  const firstBehind = merged.findIndex(({ id }) => !before.has(id))
  const isClearing = key === "cliHistoryCutoff" || !compaction?.summary
  const cleared = new Set(
    holders.flatMap(({ messages }) => {
      const folded = messages.slice(0, place)
      return folded.slice(0, isClearing ? place : folded.length - sinceClear(folded).length).map(({ id }) => id)
    }),
  )
  const clearedEnd = merged.findLastIndex(({ id }) => cleared.has(id)) + 1
  const next = firstBehind < 0 ? merged.length : Math.max(firstBehind, clearedEnd)
  if (next === place) return value
  return key === "compaction" ? { ...compaction, through: next } : next
}

const isSameStored = (one: unknown, other: unknown) => isSame(one, other, unstored)

/** Whoever writes an answer is ahead of all others, and who took it for broken off is behind them. */
const progressOf = ({ streaming, failed }: ChatMessage) => (streaming ? 2 : failed ? 0 : 1)

const furtherMessage = (ours: ChatMessage, theirs: ChatMessage) =>
  (progressOf(ours) - progressOf(theirs) || byText(ours, theirs)) > 0 ? ours : theirs

const laterArtifact = (ours: ChatArtifact, theirs: ChatArtifact) =>
  (ours.version - theirs.version || byText(ours, theirs)) > 0 ? ours : theirs

/** Messages and cards grow: the one that says more is the later one. */
function byText(one: unknown, other: unknown): number {
  const [text = "", otherText = ""] = [one, other].map((value) =>
    JSON.stringify(value, (key, field) => (unstored.has(key) ? undefined : field)),
  )
  return text.length - otherText.length || (text > otherText ? 1 : -1)
}
