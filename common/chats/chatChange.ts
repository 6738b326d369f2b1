import type { Chat, ChatArtifact, ChatMessage } from "../records/chat.ts"

/**
 * What one side has changed in a chat since a copy that both sides have. It is as large as the change, whatever the size
 * of the chat, and leaves alone what others have written in the chat meanwhile.
 */
export interface ChatChange {
  readonly fields: Partial<Chat>
  /** Fields that are gone, which JSON would not tell. */
  readonly cleared: readonly string[]
  readonly messages?: ListChange<ChatMessage>
  readonly artifacts?: ListChange<ChatArtifact>
}

interface Item {
  readonly id: string
  readonly createdAt: number
}

interface ListChange<Element> {
  readonly changed: readonly Element[]
  readonly added: readonly Added<Element>[]
  readonly removed: readonly string[]
}

/** `after` is the element before it; `before` the next one that was there already. Absent at the ends of the list. */
interface Added<Element> {
  readonly element: Element
  readonly after?: string | undefined
  readonly before?: string | undefined
}

type IsSame = (a: unknown, b: unknown) => boolean

/** Null when it cannot be told by ids, as when elements have changed their order. */
export function changeBetween(before: Chat, after: Chat, isSame: IsSame = Object.is): ChatChange | null {
  const { messages: oldMessages, artifacts: oldArtifacts, ...oldFields } = before
  const { messages, artifacts, ...fields } = after
  const messageChange = listChange(oldMessages, messages, isSame)
  const artifactChange = listChange(oldArtifacts, artifacts, isSame)
  if (!messageChange || !artifactChange) return null
  const had = oldFields as Readonly<Record<string, unknown>>
  const has = Object.entries(fields).filter(([, value]) => value !== undefined)
  const names = new Set(has.map(([name]) => name))
  return {
    fields: Object.fromEntries(has.filter(([name, value]) => !isSame(had[name], value))),
    cleared: Object.keys(had).filter((name) => had[name] !== undefined && !names.has(name)),
    ...(isChange(messageChange) && { messages: messageChange }),
    ...(isChange(artifactChange) && { artifacts: artifactChange }),
  }
}

/** The chat with this change. It is the same record when it has all of it already. */
export function withChange(chat: Chat, change: ChatChange, isSame: IsSame = Object.is): Chat {
  const has = chat as unknown as Readonly<Record<string, unknown>>
  const fields = Object.entries(change.fields).filter(([name, value]) => !isSame(has[name], value))
  const cleared = change.cleared.filter((name) => name in chat)
  const messages = withListChange(chat.messages, change.messages, isSame)
  const artifacts = withListChange(chat.artifacts, change.artifacts, isSame)
  const isKept = messages === chat.messages && artifacts === chat.artifacts
  if (isKept && fields.length === 0 && cleared.length === 0) return chat
  const changed: Record<string, unknown> = { ...chat, ...Object.fromEntries(fields), messages, artifacts }
  for (const name of cleared) delete changed[name]
  return changed as unknown as Chat
}

function listChange<Element extends Item>(
  before: readonly Element[],
  after: readonly Element[],
  isSame: IsSame,
): ListChange<Element> | null {
  if (before === after) return { changed: [], added: [], removed: [] }
  if (!Array.isArray(before) || !Array.isArray(after)) return null
  const old = new Map(before.map((element) => [element.id, element]))
  const ids = new Set(after.map(({ id }) => id))
  if (old.size !== before.length || ids.size !== after.length) return null
  const kept = before.filter(({ id }) => ids.has(id))
  const changed: Element[] = []
  const added: Added<Element>[] = []
  let next = 0
  for (const [index, element] of after.entries()) {
    if (!old.has(element.id)) added.push({ element, after: after[index - 1]?.id, before: kept[next]?.id })
    else if (kept[next++]?.id !== element.id) return null
    else if (!isSame(old.get(element.id), element)) changed.push(element)
  }
  return { changed, added, removed: before.filter(({ id }) => !ids.has(id)).map(({ id }) => id) }
}

const isChange = ({ changed, added, removed }: ListChange<Item>) => changed.length + added.length + removed.length > 0

function withListChange<Element extends Item>(
  list: readonly Element[],
  change: ListChange<Element> | undefined,
  isSame: IsSame,
): readonly Element[] {
  if (!change) return list
  const removed = new Set(change.removed)
  const given = new Map([...change.changed, ...change.added.map(({ element }) => element)].map((one) => [one.id, one]))
  const isThere = new Set(list.map(({ id }) => id))
  const next = list
    .filter(({ id }) => !removed.has(id))
    .map((element) => {
      const own = given.get(element.id)
      return own === undefined || isSame(own, element) ? element : own
    })
  // What was removed over there and changed here since is still wanted.
  const missing = change.changed.filter(({ id }) => !isThere.has(id)).map((element) => ({ element }))
  const own = new Set<string>()
  for (const one of [...missing, ...change.added]) {
    if (isThere.has(one.element.id)) continue
    next.splice(placeFor(one, next, own), 0, one.element)
    own.add(one.element.id)
  }
  return next.length === list.length && next.every((element, index) => element === list[index]) ? list : next
}

/** Where both sides have added something, the order is that of time. What one side has added in a row stays together. */
function placeFor({ element, after, before }: Added<Item>, list: readonly Item[], ownIds: ReadonlySet<string>): number {
  const previous = after === undefined ? -1 : list.findIndex(({ id }) => id === after)
  if (after !== undefined && ownIds.has(after)) return previous + 1
  const next = before === undefined ? -1 : list.findIndex(({ id }) => id === before)
  const end = next < 0 ? list.length : next
  let place = previous < 0 && next < 0 ? 0 : previous + 1
  while (place < end && list[place]!.createdAt <= element.createdAt) place++
  return place
}
