// @vitest-environment happy-dom
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { expect, onTestFinished, test, vi } from "vitest"
import { createFakeHost } from "../../fakeHost.ts"
import { openServer, password } from "../accountServer/people.ts"
import { type Device, holdAnswer, loadPage, openPage } from "./device.ts"

const signIn = ({ state }: Device, name: string, mode: "signin" | "signup" = "signin") =>
  state().signIn(`${name}@example.com`, password, mode, true)

/** A call during a run shares that run, which may have read the chats already. */
async function sync({ state }: Device): Promise<void> {
  await state().syncMyChats()
  await state().syncMyChats()
}

/** Project, group and title of every chat, as the sidebar shows them. */
function shown({ state }: Device): readonly string[] {
  const { projects, chats } = state()
  const inList = (place: string, ids: readonly string[]) => ids.map((id) => `${place}/${chats[id]?.title}`)
  return projects.flatMap(({ name, groups, chatIds }) => [
    ...groups.flatMap((group) => inList(`${name}/${group.name}`, group.chatIds)),
    ...inList(name, chatIds),
  ])
}

async function openTwoComputers() {
  const server = await openServer()
  const [laptopHost, deskHost] = [createFakeHost(), createFakeHost()]
  onTestFinished(() => {
    for (const host of [laptopHost, deskHost]) host[Symbol.dispose]()
  })
  const laptop = await openPage(server, laptopHost)
  const desk = await openPage(server, deskHost)
  return { server, laptopHost, deskHost, laptop, desk }
}

async function save(device: Device): Promise<void> {
  device.save()
  await device.host.request("appState.get")
}

test("two computers keep the same chats through edits, deletions, a damaged file and another account", async () => {
  const { server, laptopHost, deskHost, ...pages } = await openTwoComputers()
  let { laptop, desk } = pages
  await signIn(laptop, "ada", "signup")
  const projectId = laptop.state().createProject("Research")
  const groupId = laptop.state().createGroup(projectId, "Sources")
  const notes = laptop.state().createChat(projectId, { title: "Notes", groupId })
  const plan = laptop.state().createChat(projectId, { title: "Plan" })
  const old = laptop.state().createChat(projectId, { title: "Old" })
  const draft = laptop.state().createChat(projectId, { title: "Draft" })
  await sync(laptop)
  await signIn(desk, "ada")
  await sync(desk)
  const all = ["Research/Sources/Notes", "Research/Draft", "Research/Old", "Research/Plan"]
  expect(shown(laptop)).toEqual(all)
  expect(shown(desk).toSorted()).toEqual(all.toSorted())
  expect(desk.state().activeProjectId).toBe(projectId)

  laptop.state().setChatMemoryVaults(plan, [])

  // One side deletes and edits while the other does, too. What was changed after its deletion elsewhere stays.
  laptop.state().deleteChats([old, draft])
  await wait(5)
  desk.state().renameChat(draft, "Final draft")
  desk.state().renameChat(plan, "Plan B")
  await sync(desk)
  await sync(laptop)
  await sync(desk)
  const edited = ["Research/Sources/Notes", "Research/Final draft", "Research/Plan B"]
  expect(shown(laptop).toSorted()).toEqual(edited.toSorted())
  expect(shown(desk).toSorted()).toEqual(edited.toSorted())
  expect(laptop.state().chats[plan]?.memoryVaultIds).toEqual([])

  // A chat whose file is damaged was not deleted: it comes back from the server.
  await save(laptop)
  writeFileSync(join(laptopHost.userData, "appstate/chats", `${notes}.json`), '{"id": "')
  laptop = await openPage(server, laptopHost)
  await sync(laptop)
  await sync(desk)
  expect(shown(laptop).toSorted()).toEqual(edited.toSorted())
  expect(shown(desk).toSorted()).toEqual(edited.toSorted())

  // So does everything when the list of projects is lost.
  await save(desk)
  writeFileSync(join(deskHost.userData, "appstate/meta.json"), "{")
  desk = await openPage(server, deskHost)
  await sync(desk)
  await sync(laptop)
  expect(Object.keys(desk.state().chats).toSorted()).toEqual([draft, notes, plan].toSorted())
  expect(Object.keys(laptop.state().chats).toSorted()).toEqual([draft, notes, plan].toSorted())

  // Another account on the same computer learns nothing of the first one's cursor, and takes nothing from it.
  using thirdHost = createFakeHost()
  const third = await openPage(server, thirdHost)
  await signIn(third, "grace", "signup")
  third.state().createChat(undefined, { title: "Compilers" })
  await sync(third)
  await laptop.state().signOut()
  await signIn(laptop, "grace")
  await sync(laptop)
  expect(Object.values(laptop.state().chats).map(({ title }) => title)).toContain("Compilers")
  await laptop.state().signOut()
  await signIn(laptop, "ada")
  await sync(laptop)
  await sync(desk)
  expect(Object.keys(desk.state().chats)).toEqual(expect.arrayContaining([draft, notes, plan]))
})

test("the first sync of many chats goes on until all are there", async () => {
  // Without the look that the page takes from time to time.
  const periods = vi.spyOn(globalThis, "setInterval").mockReturnValue(0 as never)
  onTestFinished(() => periods.mockRestore())
  const { laptop, desk } = await openTwoComputers()
  const projectId = laptop.state().createProject("Archive")
  for (let number = 0; number < 900; number++) laptop.state().createChat(projectId, { title: `Chat ${number}` })
  await signIn(laptop, "ada", "signup")
  await signIn(desk, "ada")
  await vi.waitFor(async () => {
    await desk.state().syncMyChats()
    expect(Object.keys(desk.state().chats).length).toBeGreaterThanOrEqual(900)
  }, 60_000)
})

test("a change counts as the newer one also where the clock is behind", async () => {
  const { laptop, desk } = await openTwoComputers()
  await signIn(laptop, "ada", "signup")
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 10 * 60_000)
  const plan = laptop.state().createChat(undefined, { title: "Plan" })
  const notes = laptop.state().createChat(undefined, { title: "Notes" })
  clock.mockRestore()
  await sync(laptop)
  await signIn(desk, "ada")
  await sync(desk)
  desk.state().renameChat(plan, "Plan B")
  desk.state().archiveChats([plan], true)
  desk.state().deleteChat(notes)
  await sync(desk)
  await sync(laptop)
  for (const { state } of [laptop, desk]) {
    expect(Object.values(state().chats)).toEqual([expect.objectContaining({ title: "Plan B", archived: true })])
  }
})

test("chats that come after the start are lost neither to a save, a sync nor a restart before that", async () => {
  const server = await openServer()
  using laptopHost = createFakeHost()
  using deskHost = createFakeHost()
  let laptop = await openPage(server, laptopHost)
  await signIn(laptop, "ada", "signup")
  const ids = ["A", "B", "C", "D", "E"].map((letter) =>
    laptop.state().createChat(undefined, { title: letter.repeat(300_000) }),
  )
  const [oldest = "", damaged = ""] = ids
  laptop.state().setChatDraft(oldest, "Dear")
  await sync(laptop)
  await save(laptop)

  laptop = await loadPage(server, laptopHost)
  const portion = holdAnswer(laptopHost, "appState.more")
  void laptop.state().initBackend()
  await portion.isHeld
  expect(laptop.state().comingChatIds).toContain(oldest)
  const made = laptop.state().createChat(undefined, { title: "Made meanwhile" })
  await sync(laptop)
  // The save after a refused one would be whole.
  vi.spyOn(laptopHost, "request").mockRejectedValueOnce(new Error("The disk is full."))
  await save(laptop)
  await save(laptop)

  writeFileSync(join(laptopHost.userData, "appstate/chats", `${damaged}.json`), "")
  laptop = await openPage(server, laptopHost)
  const all = [made, ...ids.toReversed()]
  expect(laptop.state().projects[0]?.chatIds).toEqual(all)
  expect(Object.keys(laptop.state().chats).toSorted()).toEqual(all.filter((id) => id !== damaged).toSorted())
  expect(laptop.state().drafts).toEqual({ [oldest]: "Dear" })
  await sync(laptop)
  const desk = await openPage(server, deskHost)
  await signIn(desk, "ada")
  await sync(desk)
  for (const { state } of [laptop, desk]) expect(Object.keys(state().chats).toSorted()).toEqual(all.toSorted())

  // Those of a project that is deleted before they have come go with it, also when the application ends before that.
  await save(laptop)
  laptop = await loadPage(server, laptopHost)
  const rest = holdAnswer(laptopHost, "appState.more")
  void laptop.state().initBackend()
  await rest.isHeld
  laptop.state().deleteProject(laptop.state().projects[0]!.id)
  await save(laptop)
  laptop = await openPage(server, laptopHost)
  await sync(laptop)
  await sync(desk)
  for (const { state } of [laptop, desk]) expect(state().chats).toEqual({})
})

test("what happens while the server's answer is on its way is not undone by it", async () => {
  const server = await openServer()
  using laptopHost = createFakeHost()
  using deskHost = createFakeHost()
  const desk = await openPage(server, deskHost)
  await signIn(desk, "grace", "signup")
  desk.state().createChat(undefined, { title: "Compilers" })
  await sync(desk)
  const laptop = await openPage(server, laptopHost)
  await signIn(laptop, "ada", "signup")
  await sync(laptop)
  const titles = () => Object.values(laptop.state().chats).map(({ title }) => title)

  async function duringSync(act: () => unknown): Promise<void> {
    const answer = holdAnswer(laptopHost, "api", "chatsSync")
    const run = laptop.state().syncMyChats()
    await answer.isHeld
    await act()
    answer.release()
    await run
    await sync(laptop)
  }

  const mistake = laptop.state().createChat(undefined, { title: "Mistake" })
  await duringSync(() => laptop.state().deleteChat(mistake))
  expect(titles()).toEqual([])

  // The answer tells how far the first account has come, which is further than all that the second one has.
  laptop.state().createChat(undefined, { title: "Plan" })
  await duringSync(async () => {
    laptop.state().patchSettings({ syncChats: false })
    await laptop.state().signOut()
    await signIn(laptop, "grace")
    laptop.state().patchSettings({ syncChats: true })
  })
  expect(titles()).toContain("Compilers")
})

test("a deletion reaches the account's other computers, whatever comes between", async () => {
  const { server, laptopHost, desk, ...pages } = await openTwoComputers()
  let { laptop } = pages
  await signIn(laptop, "ada", "signup")
  await signIn(desk, "ada")
  const projectId = laptop.state().createProject("Garden")
  const create = (title: string) => laptop.state().createChat(projectId, { title })
  const [old, pond, seeds] = [create("Old"), create("Pond"), create("Seeds")]
  laptop.state().archiveChat(old)
  await sync(laptop)
  await sync(desk)

  // Two projects of one name stay two, each with its own working folder.
  const namesake = laptop.state().createProject("Garden", "/home/ada/other")
  const plan = laptop.state().createChat(namesake, { title: "Plan" })
  await sync(laptop)
  await sync(desk)
  desk.state().renameChat(plan, "Plans")
  await sync(desk)
  await sync(laptop)
  expect(laptop.state().chats[plan]).toMatchObject({ title: "Plans", projectId: namesake })
  laptop.state().deleteChat(plan)

  // The server is away until the next account is there.
  vi.spyOn(laptopHost, "request").mockRejectedValue(new Error("Away"))
  laptop.state().deleteChat(pond)
  await laptop.state().signOut()
  vi.mocked(laptopHost.request).mockRestore()
  await signIn(laptop, "grace", "signup")
  await sync(laptop)
  await save(laptop)
  laptop = await openPage(server, laptopHost)
  await laptop.state().signOut()
  await signIn(laptop, "ada")
  await sync(laptop)
  await sync(desk)
  expect(shown(desk).toSorted()).toEqual(["Garden/Old", "Garden/Seeds"])

  // The application ends before it hears that the server has taken the chat.
  const mistake = create("Mistake")
  const answer = holdAnswer(laptopHost, "api", "chatsSync")
  await save(laptop)
  void laptop.state().syncMyChats()
  await answer.isHeld
  answer.release()
  laptop = await openPage(server, laptopHost)
  laptop.state().deleteChat(mistake)
  await sync(laptop)
  await sync(desk)
  expect(shown(desk).toSorted()).toEqual(["Garden/Old", "Garden/Seeds"])

  // A project that is used elsewhere comes back, and what was archived in it can be restored.
  laptop.state().deleteProject(projectId)
  await wait(5)
  desk.state().renameChat(seeds, "Seeds and bulbs")
  await sync(desk)
  await sync(laptop)
  laptop.state().archiveChat(old)
  expect(shown(laptop)).toEqual(["Garden/Old", "Garden/Seeds and bulbs"])
})

test("a chat that is shared on one computer publishes nothing that was written in it on another", async () => {
  const { laptop, desk } = await openTwoComputers()
  await signIn(laptop, "ada", "signup")
  await signIn(desk, "ada")
  const say = async ({ state }: Device, chatId: string, text: string) => {
    state().sendMessage(text, chatId)
    await vi.waitUntil(() => !state().streaming[chatId])
  }
  const [trip, party] = ["Trip", "Party"].map((title) => laptop.state().createChat(undefined, { title }))
  for (const chatId of [trip!, party!]) await say(laptop, chatId, "What to bring?")
  await sync(laptop)
  await sync(desk)
  const quick = laptop.state().createChat(undefined, { title: "Quick" })
  for (const chatId of [trip!, party!, quick]) await laptop.state().ensureSharedChatDoc(chatId)

  // The mark has not come yet.
  await say(desk, trip!, "My salary is 5000")
  desk.state().setChatPermissionMode(trip!, "review")
  desk.state().selectChat(trip!)
  desk.state().setChatDraft(trip!, "And")
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000)
  await desk.state().syncSharedChats()
  clock.mockRestore()
  const { chats, activeChatId, drafts } = desk.state()
  expect(JSON.stringify(chats[trip!])).not.toContain("salary")
  for (const chatId of [trip!, party!]) {
    expect(chats[chatId]).toMatchObject({ sharedRole: "owner", messages: [{}, {}] })
  }
  expect(chats[trip!]?.permissionMode).toBe("review")
  expect(JSON.stringify(chats[activeChatId])).toContain("salary")
  expect(drafts).toEqual({ [activeChatId]: "And" })
  expect(Object.keys(chats)).toHaveLength(4)

  // The private copy has an id of its own, so it stays when the shared chat is deleted elsewhere. That also reaches the
  // chats that were never sent to the account.
  await sync(desk)
  laptop.state().deleteChats([trip!, quick])
  await sync(laptop)
  await sync(desk)
  for (const { state } of [laptop, desk])
    expect(Object.keys(state().chats).toSorted()).toEqual([party, activeChatId].toSorted())
})

test("what is said in one chat on two computers is on both, also when they send it at the same moment", async () => {
  const { laptopHost, laptop, desk } = await openTwoComputers()
  await signIn(laptop, "ada", "signup")
  const chatId = laptop.state().createChat(undefined, { title: "Packing" })
  await sync(laptop)
  await signIn(desk, "ada")
  await sync(desk)

  const all: string[] = []
  const say = async ({ state }: Device, text: string) => {
    all.push(text)
    // Not in the same millisecond as what was said before: the times decide on the order.
    await wait(2)
    state().sendMessage(text, chatId)
    await vi.waitUntil(() => !state().streaming[chatId])
  }
  const agree = async () => {
    for (const device of [laptop, desk, laptop, desk]) await sync(device)
    // Only one of them may have seen the answers.
    const [here, there] = [laptop, desk].map(({ state }) => ({ ...state().chats[chatId]!, unread: undefined }))
    expect(here).toEqual(there)
    const asked = here!.messages.filter(({ role }) => role === "user")
    expect(asked.flatMap(({ segments }) => segments.map((part) => "text" in part && part.text))).toEqual(all)
  }

  await say(laptop, "Take the blue raincoat")
  await sync(laptop)
  await say(desk, "Take the fishing rod")
  await agree()

  // Each has asked what is new before the other one sends.
  const answer = holdAnswer(laptopHost, "api", "chatsSync")
  await say(laptop, "And a hat")
  const run = laptop.state().syncMyChats()
  await answer.isHeld
  await say(desk, "And boots")
  desk.state().renameChat(chatId, "Holiday")
  await sync(desk)
  answer.release()
  await run
  await agree()
  expect(laptop.state().chats[chatId]?.title).toBe("Holiday")

  let seed = 7
  const random = (below: number) => {
    seed = (seed * 16_807) % 2_147_483_647
    return seed % below
  }
  for (let step = 0; step < 40; step++) {
    const device = random(2) === 0 ? laptop : desk
    if (random(3) === 0) await device.state().syncMyChats()
    else await say(device, `Thing ${step}`)
  }
  await agree()
})
