import { beforeEach, expect, test } from "vitest"
import { useAppStore } from "./store.ts"
import { firstState } from "./workspaceState.ts"

const act = useAppStore.getState()
const ui = () => useAppStore.getState().ui
const tiles = () => ui().tiles.map(({ id }) => id)

beforeEach(() => useAppStore.setState(firstState()))

test("the grid grows from what is on screen, and keeps the focus when a panel closes", () => {
  const a = act.createChat()
  const b = act.createChat()
  act.toggleMultiView()
  act.selectChat(a)
  expect([tiles(), ui().activeTileId]).toEqual([[b, a], a])
  const terminal = act.createTerminal()
  act.selectChat(b)
  expect(tiles()).toEqual([b, a, terminal])
  act.swapTiles(b, terminal)
  act.removeTile(b)
  // The next panel is a terminal: the chat stays the active one.
  expect([tiles(), ui().activeTileId, useAppStore.getState().activeChatId]).toEqual([[terminal, a], terminal, b])
  act.toggleMultiView()
  expect([ui().solo?.id, tiles()]).toEqual([terminal, []])
  act.closeTerminal(terminal)
  expect(ui().solo).toBeNull()
})

test("a terminal that stood in place of the chat loses the focus to it", () => {
  const chatId = act.createChat()
  const terminal = act.createTerminal()
  expect([ui().solo?.id, ui().activeTileId]).toEqual([terminal, terminal])
  act.selectChat(chatId)
  expect([ui().solo, ui().activeTileId]).toEqual([null, null])
})

test("a panel that has the whole grid makes room for what is opened next", () => {
  const a = act.createChat()
  const b = act.createChat()
  act.toggleMultiView()
  for (const open of [() => act.selectChat(a), act.createChat, act.createTerminal]) {
    act.toggleFullscreen(b)
    act.selectChat(b)
    expect(ui().fullscreenTileId).toBe(b)
    open()
    expect(ui().fullscreenTileId).toBeNull()
  }
})

test("the Assistant is no panel, its questions wait for each other, and are answered no when its dock closes", async () => {
  const chatId = act.createChat()
  const first = act.requestBroadcastConfirm({ title: "1", text: "", targets: [] })
  const second = act.requestBroadcastConfirm({ title: "2", text: "", targets: [] })
  expect([ui().assistantOpen, ui().pendingConfirm?.title]).toEqual([true, "1"])
  act.resolveBroadcast(ui().pendingConfirm!.token, true)
  expect([await first, ui().pendingConfirm?.title]).toEqual([true, "2"])
  act.toggleAssistant()
  expect([await second, ui().pendingConfirm]).toEqual([false, null])

  act.selectChat("__assistant__")
  expect([ui().assistantOpen, useAppStore.getState().activeChatId]).toEqual([true, chatId])
  act.toggleAssistantFullscreen(true)
  act.setNav("sessions")
  expect([ui().assistantOpen, ui().assistantFullscreen]).toEqual([true, false])
  act.deleteChats(["__assistant__"])
  act.archiveChat("__assistant__")
  act.moveChatTo("__assistant__", { projectId: useAppStore.getState().activeProjectId })
  expect(useAppStore.getState().chats.__assistant__).toMatchObject({ projectId: "" })
  expect(useAppStore.getState().chats.__assistant__).not.toHaveProperty("archived")
})

test("the companion stays until the window has its size again, and one that was declined for the whole turn", async () => {
  let unfold!: () => void
  const unfolded = new Promise<void>((resolve) => {
    unfold = resolve
  })
  const setCompanion = (on: boolean) => (on ? Promise.resolve() : unfolded)
  Object.assign(window, { pmr: { setCompanion } })
  const chatId = act.createChat()
  await act.setCompanion(true)
  expect(ui()).toMatchObject({ companion: true, companionChatId: chatId })
  const restored = act.setCompanion(false, null, true)
  expect(ui()).toMatchObject({ companion: true, companionChatId: chatId })
  unfold()
  await restored
  await act.setCompanion(true)
  expect(ui()).toMatchObject({ companion: false, companionDeclined: true })
  Reflect.deleteProperty(window, "pmr")
})
