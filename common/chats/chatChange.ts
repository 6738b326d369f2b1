import type { Chat, ChatArtifact, ChatMessage } from "../records/chat.ts"

/** What one side has changed in a chat. Of the messages and cards it holds only those that have changed. */
export interface ChatChange {
  /** All other fields, as they were before. */
  readonly had: Omit<Chat, "messages" | "artifacts">
  readonly fields: Partial<Chat>
  /** Fields that are gone, which JSON would not tell. */
  readonly cleared: readonly string[]
  readonly messages?: ListChange<ChatMessage>
  readonly artifacts?: ListChange<ChatArtifact>
}

interface Item {
  readonly id: string
}

interface ListChange<Element> {
  /** In their order. */
  readonly put: readonly Placed<Element>[]
  readonly removed: readonly string[]
}

/** `after` is the element before it; `before` the next one that was there already. Absent at the ends of the list. */
interface Placed<Element> {
  readonly element: Element
  readonly isNew: boolean
  readonly after?: string | undefined
  readonly before?: string | undefined
}

type IsSame = (a: unknown, b: unknown) => boolean

/** Null when it cannot be told by ids, as when elements have changed their order. */
export function changeBetween(before: Chat, after: Chat, areSame: IsSame = Object.is): ChatChange | null {
  const { messages: oldMessages, artifacts: oldArtifacts, ...had } = before
  const { messages, artifacts, ...fields } = after
  const messageChange = listChange(oldMessages, messages, areSame)
  const artifactChange = listChange(oldArtifacts, artifacts, areSame)
  if (!messageChange || !artifactChange) return null
  const old = had as Readonly<Record<string, unknown>>
  const has = Object.entries(fields).filter(([, value]) => value !== undefined)
  const names = new Set(has.map(([name]) => name))
  return {
    had,
    fields: Object.fromEntries(has.filter(([name, value]) => !areSame(old[name], value))),
    cleared: Object.keys(had).filter((name) => old[name] !== undefined && !names.has(name)),
    ...(isChange(messageChange) && { messages: messageChange }),
    ...(isChange(artifactChange) && { artifacts: artifactChange }),
  }
}

/** `chat` is what the change began from. It is the same record when nothing has changed. */
export function withChange(chat: Chat, { fields, cleared, messages, artifacts }: ChatChange): Chat {
  if (!messages && !artifacts && Object.keys(fields).length + cleared.length === 0) return chat
  const changed: Record<string, unknown> = {
    ...chat,
    ...fields,
    messages: withListChange(chat.messages, messages),
    artifacts: withListChange(chat.artifacts, artifacts),
  }
  for (const name of cleared) delete changed[name]
  return changed as unknown as Chat
}

/**
 * What the change began from, as far as that can be told from a copy that others have worked on since: the chat without
 * what they have put where the change puts something, too.
 */
export function beginningOf({ had, messages, artifacts }: ChatChange, theirs: Chat): Chat {
  return {
    ...had,
    messages: listBeginning(theirs.messages, messages),
    artifacts: listBeginning(theirs.artifacts, artifacts),
  }
}

function listChange<Element extends Item>(
  before: readonly Element[],
  after: readonly Element[],
  areSame: IsSame,
): ListChange<Element> | null {
  if (before === after) return { put: [], removed: [] }
  if (!Array.isArray(before) || !Array.isArray(after)) return null
  const old = new Map(before.map((element) => [element.id, element]))
  const ids = new Set(after.map(({ id }) => id))
  if (old.size !== before.length || ids.size !== after.length) return null
  const kept = before.filter(({ id }) => ids.has(id))
  const put: Placed<Element>[] = []
  let next = 0
  for (const [index, element] of after.entries()) {
    const isNew = !old.has(element.id)
    if (!isNew && kept[next++]?.id !== element.id) return null
    if (!isNew && areSame(old.get(element.id), element)) continue
    put.push({ element, isNew, after: after[index - 1]?.id, before: kept[next]?.id })
  }
  return { put, removed: before.filter(({ id }) => !ids.has(id)).map(({ id }) => id) }
}

const isChange = ({ put, removed }: ListChange<Item>) => put.length + removed.length > 0

function withListChange<Element extends Item>(
  list: readonly Element[],
  change: ListChange<Element> | undefined,
): readonly Element[] {
  if (!change) return list
  const removed = new Set(change.removed)
  const given = new Map(change.put.map(({ element }) => [element.id, element]))
  const next = list.filter(({ id }) => !removed.has(id)).map((element) => given.get(element.id) ?? element)
  const isThere = new Set(next.map(({ id }) => id))
  for (const { element, after, before } of change.put) {
    if (!isThere.has(element.id)) next.splice(placeBetween(next, after, before), 0, element)
  }
  return next
}

function placeBetween(list: readonly Item[], after: string | undefined, before: string | undefined): number {
  if (after === undefined) return 0
  const previous = list.findLastIndex(({ id }) => id === after)
  const next = list.findLastIndex(({ id }) => id === before)
  return previous >= 0 ? previous + 1 : next >= 0 ? next : list.length
}

function listBeginning<Element extends Item>(
  theirs: readonly Element[],
  { put, removed }: ListChange<Element> = { put: [], removed: [] },
): readonly Element[] {
  const places = new Map(theirs.map(({ id }, index) => [id, index]))
  const theirOwn = new Set<string>()
  for (const { element, isNew, after, before } of put) {
    if (!isNew) continue
    theirOwn.add(element.id)
    const start = after === undefined ? 0 : (places.get(after) ?? theirs.length) + 1
    const end = before === undefined ? theirs.length : (places.get(before) ?? 0)
    for (const { id } of theirs.slice(start, end)) theirOwn.add(id)
  }
  for (const id of removed) theirOwn.delete(id)
  return theirs.filter(({ id }) => !theirOwn.has(id))
}
