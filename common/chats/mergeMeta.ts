import { mergeEdits } from "../mergeEdits.ts"
import { mergeTexts } from "../mergeTexts.ts"
import {
  type ActivityEvent,
  type AppStateMeta,
  type ChatGroup,
  type ChatSyncCursor,
  MAX_ACTIVITY_EVENTS,
  type Project,
  type Unsaved,
} from "../records/workspace.ts"

/**
 * Brings together what two windows have made of the workspace beside its chats, project by project and draft by draft.
 * `base` is what both began from. What only one of them has changed is as it says, and each keeps its own selection.
 */
export function mergeMeta(ours: AppStateMeta, theirs: AppStateMeta, base: AppStateMeta): AppStateMeta {
  return {
    ...theirs,
    ...ours,
    projects: onePlaceEach(mergeItems(ours.projects, theirs.projects, base.projects, mergeProjects), ours.projects),
    drafts: mergeRecords(ours.drafts, theirs.drafts, base.drafts, (our, their, old = "") =>
      mergeTexts(old, their, our),
    ),
    unsaved: mergeRecords(ours.unsaved, theirs.unsaved, base.unsaved, mergeForms),
    lastChatConfig: mergeValue(ours.lastChatConfig, theirs.lastChatConfig, base.lastChatConfig),
    events: mergeEvents(ours.events, theirs.events, base.events),
    chatSync: mergeCursors(ours.chatSync, theirs.chatSync, base.chatSync),
    chatOrder: mergeIds(ours.chatOrder, theirs.chatOrder, base.chatOrder),
  }
}

/** Where both have typed, the fields have the words of both. */
function mergeForms(ours: Unsaved, theirs: Unsaved, base: Unsaved = { from: ours.from, now: ours.from }): Unsaved {
  return {
    ...ours,
    from: mergeEdits(base.from, theirs.from, ours.from),
    now: mergeEdits(base.now, theirs.now, ours.now),
  }
}

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

/** What both have changed is as we say. */
function mergeValue<Value>(ours: Value, theirs: Value, base: Value | undefined): Value {
  return isSame(ours, base) ? (isSame(ours, theirs) ? ours : theirs) : ours
}

type ById<Value> = Readonly<Record<string, Value>>

/** What one has removed is gone, unless the other has changed it. `settle` decides on what both have changed. */
export function mergeRecords<Value>(
  ours: ById<Value> = {},
  theirs: ById<Value> = {},
  base: ById<Value> = {},
  settle: (ours: Value, theirs: Value, base: Value | undefined) => Value,
): ById<Value> {
  const settled = (our: Value | undefined, their: Value | undefined, old: Value | undefined) => {
    if (isSame(our, their) || isSame(their, old)) return our
    if (isSame(our, old)) return their
    return our === undefined || their === undefined ? (our ?? their) : settle(our, their, old)
  }
  const keys = [...new Set([...Object.keys(ours), ...Object.keys(theirs)])]
  const merged = keys
    .map((key) => [key, settled(ours[key], theirs[key], base[key])] as const)
    .filter((entry): entry is [string, Value] => entry[1] !== undefined)
  const isOurs = merged.length === Object.keys(ours).length && merged.every(([key, value]) => value === ours[key])
  return isOurs ? ours : Object.fromEntries(merged)
}

function mergeItems<Item extends { readonly id: string }>(
  ours: readonly Item[] = [],
  theirs: readonly Item[] = [],
  base: readonly Item[] = [],
  settle: (ours: Item, theirs: Item, base: Item | undefined) => Item,
): readonly Item[] {
  const byId = (items: readonly Item[]) => Object.fromEntries(items.map((item) => [item.id, item]))
  const merged = mergeRecords(byId(ours), byId(theirs), byId(base), settle)
  const idsOf = (items: readonly Item[]) => items.map(({ id }) => id)
  const ids = mergeIds(idsOf(ours), idsOf(theirs), idsOf(base))
  const items = [...new Set([...ids, ...Object.keys(merged)])].flatMap((id) => merged[id] ?? [])
  return isSameList(items, ours) ? ours : items
}

function mergeProjects(ours: Project, theirs: Project, base: Project | undefined): Project {
  const groups = mergeItems(ours.groups, theirs.groups, base?.groups, mergeGroups)
  return { ...mergeGroups(ours, theirs, base), groups }
}

function mergeGroups<List extends ChatGroup | Project>(ours: List, theirs: List, base: List | undefined): List {
  const fieldsOf = (list?: List) => ({ ...list }) as ById<unknown>
  const fields = mergeRecords(fieldsOf(ours), fieldsOf(theirs), fieldsOf(base), (our) => our) as unknown as List
  return { ...fields, chatIds: mergeIds(ours.chatIds, theirs.chatIds, base?.chatIds) }
}

/** The order is ours, and what they have added stands where they have it. */
function mergeIds(
  ours: readonly string[] = [],
  theirs: readonly string[] = [],
  base: readonly string[] = [],
): readonly string[] {
  if (isSameList(ours, theirs) || isSameList(theirs, base)) return ours
  if (isSameList(ours, base)) return theirs
  const [our, their, old] = [ours, theirs, base].map((ids) => new Set(ids))
  const merged = ours.filter((id) => their!.has(id) || !old!.has(id))
  for (const [index, id] of theirs.entries()) {
    if (our!.has(id) || old!.has(id)) continue
    merged.splice(merged.indexOf(theirs[index - 1]!) + 1, 0, id)
  }
  return merged
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a === b || (a.length === b.length && a.every((element, index) => element === b[index]))

/** A chat that both have moved stands where we have put it. */
function onePlaceEach(projects: readonly Project[], ours: readonly Project[]): readonly Project[] {
  const listsOf = (all: readonly Project[]) =>
    all.flatMap((project) => [project, ...project.groups].map(({ id, chatIds }) => ({ id, chatIds })))
  const lists = listsOf(projects)
  const all = lists.flatMap(({ chatIds }) => chatIds)
  if (new Set(all).size === all.length) return projects
  const places = new Map(
    [...lists, ...listsOf(ours)].flatMap(({ id, chatIds }) => chatIds.map((chatId) => [chatId, id])),
  )
  const here = (id: string, chatIds: readonly string[]) => chatIds.filter((chatId) => places.get(chatId) === id)
  return projects.map((project) => ({
    ...project,
    groups: project.groups.map((group) => ({ ...group, chatIds: here(group.id, group.chatIds) })),
    chatIds: here(project.id, project.chatIds),
  }))
}

/** What one has removed, as with a chat, is gone. */
function mergeEvents(
  ours: readonly ActivityEvent[] = [],
  theirs: readonly ActivityEvent[] = [],
  base: readonly ActivityEvent[] = [],
) {
  const [our, their, old] = [ours, theirs, base].map((events) => new Set(events.map(({ id }) => id)))
  const left = ours.filter(({ id }) => their!.has(id) || !old!.has(id))
  const others = theirs.filter(({ id }) => !our!.has(id) && !old!.has(id))
  if (others.length === 0) return left.length === ours.length ? ours : left
  return [...left, ...others].sort((a, b) => b.at - a.at).slice(0, MAX_ACTIVITY_EVENTS)
}

/** Both windows hold all chats that either of them had from the server, so the further one counts. */
function mergeCursors(
  ours: ChatSyncCursor,
  theirs: ChatSyncCursor | undefined,
  base: ChatSyncCursor | undefined,
): ChatSyncCursor {
  if (!theirs) return ours
  const merge = (our?: ById<number>, their?: ById<number>, old?: ById<number>) =>
    mergeRecords(our, their, old, (one, other) => Math.max(one, other))
  const deletedBefore = mergeRecords(ours.deletedBefore, theirs.deletedBefore, base?.deletedBefore, merge)
  const left = { ...ours, ...(Object.keys(deletedBefore).length > 0 && { deletedBefore }) }
  if (ours.accountId !== theirs.accountId) return left
  const deleted = merge(ours.deleted, theirs.deleted, base?.deleted)
  return {
    ...theirs,
    ...left,
    cursor: Math.max(ours.cursor, theirs.cursor),
    pushed: merge(ours.pushed, theirs.pushed, base?.pushed),
    rejected: merge(ours.rejected, theirs.rejected, base?.rejected),
    ...(Object.keys(deleted).length > 0 && { deleted }),
  }
}
