import { beforeEach, expect, test } from "vitest"
import { useAppStore } from "./store.ts"
import { firstState } from "./workspaceState.ts"

beforeEach(() => useAppStore.setState(firstState()))

/** The same row of numbers for the same seed, so that a failure can be repeated. */
function randomSource(seed: number) {
  let state = seed
  return (below: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

function expectOrder(): void {
  const { chats, projects, activeChatId, recentChatIds } = useAppStore.getState()
  const filed = projects.flatMap((project) =>
    [project, ...project.groups].flatMap(({ chatIds }) => chatIds.map((id) => [id, project.id] as const)),
  )
  const projectIds = new Set(projects.map(({ id }) => id))
  const listed = Object.values(chats).filter(({ projectId, archived }) => !archived || projectIds.has(projectId))
  // Each in exactly one list, and that of its own project.
  expect(filed.toSorted()).toEqual(listed.map(({ id, projectId }) => [id, projectId] as const).toSorted())
  for (const chat of Object.values(chats)) {
    for (const id of chat.linkedChatIds ?? []) expect(chats[id]?.linkedChatIds).toContain(chat.id)
    if (chat.parentChatId) expect(chats[chat.parentChatId]).toBeDefined()
  }
  if (activeChatId) expect(chats[activeChatId]).toBeDefined()
  for (const id of recentChatIds) expect(chats[id]).toBeDefined()
}

for (const seed of [1, 2, 3, 4, 5, 6, 7, 8]) {
  test(`every chat stays in exactly one list, whatever the user does (${seed})`, () => {
    const random = randomSource(seed)
    const act = useAppStore.getState()
    const pick = <Value>(values: readonly Value[]): Value | undefined => values[random(values.length)]
    const project = () => pick(useAppStore.getState().projects)
    const chat = () => pick(Object.keys(useAppStore.getState().chats)) ?? "none"
    const chats = () => [chat(), chat(), chat()]
    const group = () => pick([...(project()?.groups.map(({ id }) => id) ?? []), "made up", null]) ?? null

    const moves: readonly (() => unknown)[] = [
      () => act.createChat(project()?.id, { groupId: group() }),
      () => act.createChat(project()?.id),
      () => act.createChat("unknown project"),
      () => act.createProject("P"),
      () => act.createGroup(project()?.id ?? "", "G"),
      () => act.moveChatTo(chat(), { projectId: project()?.id ?? "", groupId: group() }),
      () => act.moveChatTo(chat(), { projectId: project()?.id ?? "", targetChatId: chat(), position: "after" }),
      () => act.forkChat(chat(), undefined, { activate: random(2) === 0 }),
      () => act.linkChats(chat(), chat()),
      () => act.unlinkChats(chat(), chat()),
      () => act.archiveChat(chat()),
      () => act.archiveChats(chats(), random(2) === 0),
      () => act.deleteChat(chat()),
      () => act.deleteChats(chats()),
      () => random(4) === 0 && act.deleteProject(project()?.id ?? ""),
      () => {
        const { id = "", groups = [] } = project() ?? {}
        act.deleteGroup(id, groups[0]?.id ?? "")
      },
    ]
    for (let step = 0; step < 400; step++) {
      pick(moves)!()
      expectOrder()
    }
  })
}
