import { mergeEdits } from "../mergeEdits.ts"
import { mergeLists, mergeRecords, mergeValues } from "../mergeLists.ts"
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
    projects: onePlaceEach(mergeLists(ours.projects, theirs.projects, base.projects, mergeProjects), ours.projects),
    drafts: mergeRecords(ours.drafts, theirs.drafts, base.drafts, (our, their, old = "") =>
      mergeTexts(old, their, our),
    ),
    unsaved: mergeRecords(ours.unsaved, theirs.unsaved, base.unsaved, mergeForms),
    lastChatConfig: mergeValues(
      ours.lastChatConfig,
      theirs.lastChatConfig,
      base.lastChatConfig,
      () => ours.lastChatConfig,
    ),
    events: mergeEvents(ours.events, theirs.events, base.events),
    chatSync: mergeCursors(ours.chatSync, theirs.chatSync, base.chatSync),
    chatOrder: mergeLists(ours.chatOrder, theirs.chatOrder, base.chatOrder),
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

type ById<Value> = Readonly<Record<string, Value>>

function mergeProjects(ours: Project, theirs: Project, base: Project | undefined): Project {
  const groups = mergeLists(ours.groups, theirs.groups, base?.groups, mergeGroups)
  return { ...mergeGroups(ours, theirs, base), groups }
}

function mergeGroups<List extends ChatGroup | Project>(ours: List, theirs: List, base: List | undefined): List {
  const fieldsOf = (list?: List) => ({ ...list }) as ById<unknown>
  const fields = mergeRecords(fieldsOf(ours), fieldsOf(theirs), fieldsOf(base), (our) => our) as unknown as List
  return { ...fields, chatIds: mergeLists(ours.chatIds, theirs.chatIds, base?.chatIds) }
}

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

/** The latest first. */
function mergeEvents(ours: readonly ActivityEvent[], theirs: readonly ActivityEvent[], base: readonly ActivityEvent[]) {
  const merged = mergeLists(ours, theirs, base)
  return merged === ours ? ours : merged.toSorted((a, b) => b.at - a.at).slice(0, MAX_ACTIVITY_EVENTS)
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
