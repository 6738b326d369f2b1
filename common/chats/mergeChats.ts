import { type Chat, type ChatMessage, MODEL_ONLY_ATTACHMENT_FIELDS } from "../records/chat.ts"
import { isSame } from "./isSame.ts"
import { type Choice, mergeLists } from "./mergeLists.ts"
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
  const messages = mergeLists(ours.messages, theirs.messages, base?.messages, {
    choose: chooseMessage,
    isSame: isSameMessage,
  })
  const artifacts = mergeLists(ours.artifacts, theirs.artifacts, base?.artifacts, {
    choose: (our, their, before) => choose(our, their, before, () => our.version - their.version || byText(our, their)),
    isSame,
  })
  const merged: Record<string, unknown> = { ...ours, messages: messages.value, artifacts: artifacts.value }
  const choices: Choice<unknown>[] = [messages, artifacts]
  for (const key of new Set([...Object.keys(ours), ...Object.keys(theirs)]) as Set<keyof Chat>) {
    if (key === "messages" || key === "artifacts" || key === "updatedAt") continue
    const choice = chooseField(key, sides, messages.value)
    choices.push(choice)
    if (choice.value === undefined) delete merged[key]
    else merged[key] = choice.value
  }
  const isOurs = choices.every((choice) => choice.isOurs)
  const updatedAt = timeOf(sides, {
    isOurs,
    isTheirs: choices.every((choice) => choice.isTheirs),
    saysOurs: messages.isOurs && artifacts.isOurs,
    saysTheirs: messages.isTheirs && artifacts.isTheirs,
  })
  if (isOurs && updatedAt === ours.updatedAt) return ours
  // All of its fields come from one chat or the other.
  return { ...merged, updatedAt } as unknown as Chat
}

interface Sides {
  readonly ours: Chat
  readonly theirs: Chat
  readonly base: Chat | undefined
}

/** Whose content the merged chat has, all of it or what is said in it. */
interface Outcome {
  readonly isOurs: boolean
  readonly isTheirs: boolean
  readonly saysOurs: boolean
  readonly saysTheirs: boolean
}

function timeOf({ ours, theirs, base }: Sides, { isOurs, isTheirs, saysOurs, saysTheirs }: Outcome): number {
  const lead = ours.updatedAt - theirs.updatedAt
  const latest = Math.max(ours.updatedAt, theirs.updatedAt)
  if ((isOurs && isTheirs) || (isOurs && lead > 0) || (isTheirs && lead < 0)) return latest
  // Some changes, such as that of the model, leave the time alone: they are no reason to send the chat around.
  const isTimed = ours.updatedAt !== base?.updatedAt && theirs.updatedAt !== base?.updatedAt
  const isSaid = (saysOurs && lead >= 0) || (saysTheirs && lead <= 0)
  return isSaid && !isTimed ? latest : latest + 1
}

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

function chooseField(key: keyof Chat, sides: Sides, merged: readonly ChatMessage[]): Choice<unknown> {
  const { ours, theirs, base } = sides
  if (sharingFields.has(key) && isWrittenUnshared(sides)) {
    return { value: undefined, isOurs: ours[key] === undefined, isTheirs: theirs[key] === undefined }
  }
  // A title that the user has given stays, whatever a model makes of the chat meanwhile.
  const byUser = key === "title" ? Number(ours.titleSetByUser ?? false) - Number(theirs.titleSetByUser ?? false) : 0
  const preference = () => byUser || ours.updatedAt - theirs.updatedAt || byText(ours[key], theirs[key])
  const choice = choose<unknown>(ours[key], theirs[key], base ? base[key] : UNKNOWN, preference)
  if (key !== "compaction" && key !== "cliHistoryCutoff") return choice
  const holders = [...(choice.isOurs ? [ours] : []), ...(choice.isTheirs ? [theirs] : [])]
  return moved(key, choice, holders, merged)
}

/**
 * Places in the list of messages move with what the other copy has put before them: no summary tells of that. But what
 * was cleared stays so, and all that now stands before its end goes with it.
 */
function moved(
  key: "compaction" | "cliHistoryCutoff",
  choice: Choice<unknown>,
  holders: readonly Chat[],
  merged: readonly ChatMessage[],
): Choice<unknown> {
  const { compaction, cliHistoryCutoff } = holders[0]!
  const place = key === "compaction" ? compaction?.through : cliHistoryCutoff
  if (place === undefined) return choice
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
  if (next === place) return choice
  return { value: key === "compaction" ? { ...compaction, through: next } : next, isOurs: false, isTheirs: false }
}

const isSameMessage = (one: ChatMessage, other: ChatMessage) => isSame(one, other, unstored)

function chooseMessage(ours: ChatMessage, theirs: ChatMessage, base: ChatMessage | undefined): Choice<ChatMessage> {
  return choose(ours, theirs, base, () => progressOf(ours) - progressOf(theirs) || byText(ours, theirs))
}

/** Whoever writes an answer is ahead of all others, and who took it for broken off is behind them. */
const progressOf = ({ streaming, failed }: ChatMessage) => (streaming ? 2 : failed ? 0 : 1)

/** Stands for what a field was in a base that nobody knows: no value is the same. */
const UNKNOWN = Symbol("unknown")

/** The value of the side that has changed it. Where both have, `preference` is above 0 for ours. */
function choose<Value>(ours: Value, theirs: Value, base: unknown, preference: () => number): Choice<Value> {
  if (isSame(ours, theirs, unstored)) return { value: ours, isOurs: true, isTheirs: true }
  const isOurs = isSame(theirs, base, unstored) || (!isSame(ours, base, unstored) && preference() > 0)
  return { value: isOurs ? ours : theirs, isOurs, isTheirs: !isOurs }
}

/** Messages and cards grow: the one that says more is the later one. */
function byText(one: unknown, other: unknown): number {
  const [text = "", otherText = ""] = [one, other].map((value) =>
    JSON.stringify(value, (key, field) => (unstored.has(key) ? undefined : field)),
  )
  return text.length - otherText.length || (text > otherText ? 1 : -1)
}
