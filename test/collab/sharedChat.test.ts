import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { afterAll, assert, beforeAll, test } from "vitest"
import { type App, settled, startApp, store } from "../app.ts"
import { startSecondPerson } from "./secondPerson.ts"

const sharedChat = `Object.values(${store}.chats).find((chat) => chat.sharedDocId)`
const told = `${sharedChat}.messages.map((message) => message.segments.map((part) => part.text ?? "").join(""))`

let ada: App
let bob: App

async function say(app: App, text: string): Promise<void> {
  await app.click(".composer textarea")
  await app.type(text)
  await app.press("Enter")
}

beforeAll(async () => {
  ada = await startApp({
    script: [
      { when: { user: "fair" }, repeat: true, steps: [{ text: "Let's plan it." }] },
      {
        when: { user: "tents" },
        steps: [{ text: "Three tents ", pieces: 2 }, { waitMs: 1_500 }, { text: "will do." }],
      },
      {
        when: { user: "music" },
        repeat: true,
        steps: [{ text: "The choir ", pieces: 2 }, { waitMs: 1_000 }, { text: "sings." }],
      },
      {
        when: { user: "map" },
        steps: [{ waitMs: 4_000 }, { text: "```html\n// title: Map of the fair\n<h1>Tents</h1>\n```" }],
      },
      { when: { user: "Keep it" }, steps: [{ call: "cloud_write", args: { title: "Plan", content: "Saturday" } }] },
      {
        when: { user: "Ask me", tool: "" },
        repeat: true,
        steps: [
          { call: "ask_user", args: { questions: [{ question: "Which day?", options: ["Saturday", "Sunday"] }] } },
        ],
      },
      { when: {}, repeat: true, steps: [{ text: "Fine." }] },
    ],
  })
  await ada.signUp()
  bob = await startSecondPerson(ada, "bob@example.org")
})
afterAll(async () => {
  await bob?.close()
  await ada?.close()
})

test("people become friends, and one shares a chat with the other", async () => {
  await ada.page(`${store}.openFriendSettings()`)
  await ada.click("name@example.com")
  await ada.type("bob@example.org")
  await ada.press("Enter")
  await ada.waitFor("waiting for them to accept")
  await bob.page(`${store}.openFriendSettings()`)
  await bob.click("Accept")
  await bob.waitFor("Your connections (1)")

  await ada.click("Sessions")
  await ada.click("New chat")
  await say(ada, "Plan the fair")
  await ada.waitFor("Let's plan it.")
  await ada.click("Share this chat with a teammate")
  await ada.click(".people-picker .item")
  await ada.waitFor(".share-members .person")
  await ada.press("Escape")
  // Two of his windows find it at the same moment.
  const second = await bob.startSecond()
  await Promise.all([bob, second].map((app) => app.page(`${store}.syncSharedChats()`)))
  const chatIds = (app: App) => app.page(`Object.keys(${store}.chats)`)
  assert.deepEqual(await chatIds(second), await chatIds(bob))
  assert.deepEqual(await bob.page(`${store}.projects[0].groups.map(({ name, chatIds }) => [name, chatIds.length])`), [
    ["Shared", 1],
  ])
  await bob.page(`${store}.selectChat(${sharedChat}.id)`)
  await bob.click("Sessions")
  await bob.waitFor("Let's plan it.")
  await ada.waitFor("2 here")
  await second.page(`${store}.selectChat(${sharedChat}.id)`)
  await second.waitFor("2 here")
  await second.quit()
})

test("what both write at once reaches both, whole and in one order", async () => {
  await bob.click(".composer textarea")
  await bob.type("What about m")
  await ada.waitFor("bob@example.org is typing")
  await Promise.all([say(ada, "How many tents?"), bob.type("usic?").then(() => bob.press("Enter"))])
  // An answer goes on, and reaches the other, while its chat is not on the screen.
  await ada.click("New chat")
  const all = [
    "Plan the fair",
    "Let's plan it.",
    "How many tents?",
    "Three tents will do.",
    "What about music?",
    "The choir sings.",
  ]
  const isThere = `${JSON.stringify(all)}.every((text) => ${told}.includes(text))`
  await bob.waitUntil(isThere)
  await ada.page(`${store}.selectChat(${sharedChat}.id)`)
  await ada.waitUntil(isThere)
  const texts = await ada.page<string[]>(told)
  assert.lengthOf(texts, all.length)
  assert.deepEqual(await bob.page(told), texts)
})

test("the others see that an answer is to come, and what was made in it", async () => {
  await say(ada, "Draw a map")
  await bob.waitFor("No answer yet.")
  await bob.waitFor("Map of the fair")
  await bob.waitUntil(`!document.body.innerText.includes("No answer yet.")`)
  const request = (await ada.modelRequests()).findLast(({ body }) => /Draw a map/.test(JSON.stringify(body)))
  // Only what others wrote has a name, which tells the model who says "I".
  assert.deepEqual(JSON.stringify(request).match(/<sent_by>.*?music/g), [
    "<sent_by>bob@example.org, another person in this chat</sent_by>\\n\\nWhat about music",
  ])
  assert.lengthOf(JSON.stringify(request).match(/<sent_by>/g)!, 1)
})

test("a document of the server that was made in the chat opens for whoever has access to it", async () => {
  const chatId = await ada.page<string>(`${sharedChat}.id`)
  await ada.page(`${store}.setChatPermissionMode("${chatId}", "bypass")`)
  // The choice of a model would use up the script.
  await ada.page(`${store}.setChatModel("${chatId}", "claude-sonnet-5")`)
  await say(ada, "Keep it")
  await bob.waitFor("Opens for whoever it is shared with")
  const { id } = await ada.waitUntil<{ id: string }>(`${store}.cloudDocs.find(({ title }) => title === "Plan")`)
  const shown = `document.querySelector(".artifact-panel iframe")?.src`
  const former = await ada.waitUntil<string>(shown)
  await ada.bridge("api", "updateAutomationDoc", id, { content: "Sunday" })
  await ada.page(`${store}.loadCloudDocs()`)
  await ada.waitUntil(`${shown} !== ${JSON.stringify(former)}`)
  await ada.bridge("api", "collabAddShare", id, { email: "bob@example.org", role: "viewer" })
  await bob.click("Library")
  await bob.waitFor("Search documents…")
  await bob.click("Sessions")
  await bob.click(".artifact button")
  await bob.waitFor("View only")
  await bob.click("Sessions")
  await ada.page(`${store}.setChatPermissionMode("${chatId}", "auto")`)
})

test("a file that somebody else attached is never read here", async () => {
  const path = join(bob.home, "secret.txt")
  writeFileSync(path, "the code is 4711")
  const attachment = { id: "f", name: "secret.txt", kind: "file", path, bytes: 16 }
  await ada.page(
    `${store}.sendMessage("Read this", ${sharedChat}.id, ${JSON.stringify({ attachments: [attachment] })})`,
  )
  await bob.waitFor("Read this")
  assert.notInclude(await bob.page<string>(`JSON.stringify(${sharedChat})`), bob.home)
  await say(bob, "What does it say?")
  await bob.waitUntil(`${told}.at(-1) === "Fine." && !${store}.streaming[${sharedChat}.id]`)
  const request = JSON.stringify((await ada.modelRequests()).findLast(({ body }) => "tools" in body))
  assert.include(request, "What does it say?")
  assert.notInclude(request, path)
  assert.include(request, "stored on the computer it was attached from")
})

test("a question is for whoever the agent has asked, and nobody else can answer it", async () => {
  await say(ada, "Ask me something")
  await bob.waitFor("Which day?")
  await bob.waitFor("This question is for ada@example.org.")
  assert.isTrue(await bob.page(`document.querySelector(".question input").matches(":disabled")`))
  assert.isFalse(await bob.page(`Boolean(document.querySelector("[title='Waiting for your answer']"))`))
  await ada.click("Sunday")
  await ada.click("Send answer")
  await bob.waitUntil(`!document.querySelector(".question")`)
  await ada.waitUntil(settled)
})

test("who asks again in a shared chat is told that nobody else gets the copy", async () => {
  const shared = await bob.page(`${store}.activeChatId`)
  await bob.hover("[aria-label=Answer]")
  await bob.click("Retry")
  await bob.waitFor("nobody else gets what you write in it")
  await bob.waitUntil(settled)
  await bob.page(`${store}.selectChat("${shared}")`)
})

test("a link lets others in until it is turned off", async () => {
  await ada.click("Manage who is in this chat")
  await ada.click("Create link")
  await ada.click("Yes, create the link")
  await ada.waitFor("Copy the link")
  const link = await ada.page<string>(`document.querySelector(".share-address code").title`)
  const redeem = () => bob.page<{ ok: boolean; error?: string }>(`${store}.redeemSharedChat(${JSON.stringify(link)})`)
  assert.isTrue((await redeem()).ok)
  await ada.click("Turn off")
  await ada.waitFor("Create link")
  assert.deepEqual(await redeem(), { ok: false, error: "That link is not valid or has been turned off." })
  assert.deepEqual([await ada.errors(), await bob.errors()], [[], []])
})

test("another account at the same computer neither ends the sharing nor writes to the people in it", async () => {
  const password = "correct horse 1"
  const enter = async (email: string, mode: string) => {
    await bob.page(`${store}.signOut()`)
    await bob.page(`${store}.signIn(${JSON.stringify(email)}, "${password}", "${mode}")`)
    await bob.page(`${store}.endIntro(true)`)
  }
  const count = await bob.page<number>(`Object.keys(${store}.chats).length`)
  const chatId = await bob.page<string>(`${sharedChat}.id`)
  const look = async () => {
    await bob.page(`${store}.selectChat("${chatId}")`)
    await bob.waitFor("Plan the fair")
  }
  await enter("eve@example.org", "signup")
  await look()
  await enter("bob@example.org", "signin")
  assert.deepEqual(
    await bob.page(`[${sharedChat}.id, Object.keys(${store}.chats).length]`),
    [chatId, count],
    "who only looks leaves the chat as it is",
  )

  await enter("eve@example.org", "signin")
  await look()
  await say(bob, "My salary is 5000")
  await bob.waitFor("This is your own copy now")
  await bob.waitUntil(settled)
  await enter("bob@example.org", "signin")
  await bob.waitUntil(`${store}.syncSharedChats().then(() => ${sharedChat})`)
  await bob.page(`${store}.selectChat(${sharedChat}.id)`)
  await say(bob, "I am back")
  await ada.waitFor("I am back")
  assert.notInclude((await ada.page<string[]>(told)).join(), "salary")
})

test("who is removed is told, and what they write then stays theirs", async () => {
  const share = { user_id: await bob.page(`${store}.account.id`), role: "editor" }
  const docId = await bob.page(`${sharedChat}.sharedDocId`)
  await bob.waitFor("2 here")
  await ada.hover(".share-members .person:last-child")
  await ada.click("Remove from this chat")
  await ada.press("Escape")
  await bob.waitFor("Access ended")
  await say(bob, "Between us")
  await bob.waitUntil(settled)

  await ada.bridge("api", "collabAddShare", docId, share)
  await bob.waitUntil(`${store}.syncSharedChats().then(() => ${sharedChat})`)
  await bob.page(`${store}.selectChat(${sharedChat}.id)`)
  await say(bob, "Back again")
  await ada.waitFor("Back again")
  assert.notInclude(await ada.page<string[]>(told), "Between us")
})

test("on a phone the chat stays in step too", async () => {
  await bob.resize(390, 844)
  await bob.click(".phone-row")
  await bob.click("Message…")
  await bob.type("From the bus")
  await bob.click("Send")
  await ada.waitFor("From the bus")
  await say(ada, "See you there")
  await bob.waitFor("See you there")
  await bob.devtools("Emulation.clearDeviceMetricsOverride")
})

test("what is written without the server reaches the others once it is back, though nobody looks there again", async () => {
  await bob.page(`{
    const { api } = pmr
    pmr.api = async (...call) => (window.isAway ? { ok: false, error: "Could not reach the server." } : api(...call))
  }`)
  const id = await bob.page<string>(`${sharedChat}.id`)
  await bob.page("window.isAway = true")
  await say(bob, "I have the keys")
  await bob.waitUntil(settled)
  await bob.click("New chat")
  // By now the first look at the chat is over, and this one finds no server at all.
  await wait(2_000)
  await bob.page(`${store}.selectChat("${id}")`)
  await say(bob, "And the map")
  await bob.waitUntil(settled)
  await bob.click("New chat")
  await wait(2_000)
  await bob.page("window.isAway = false")
  await ada.waitUntil(`["I have the keys", "And the map"].every((text) => ${told}.includes(text))`)
  await bob.page(`${store}.selectChat("${id}")`)
})

test("a shared chat that is deleted stays deleted, for a member with its project and for its owner", async () => {
  const deletions = [
    [bob, `deleteProject(${sharedChat}.projectId)`],
    [ada, `deleteChat(${sharedChat}.id)`],
  ] as const
  for (const [app, deletion] of deletions) {
    await app.page(`${store}.${deletion}`)
    await app.waitUntil(
      `${store}.syncSharedChats().then(() => pmr.api("collabChats")).then(({ data }) => !data.documents.length)`,
    )
    assert.isFalse(await app.page(`${store}.syncSharedChats().then(() => Boolean(${sharedChat}))`))
  }
})
