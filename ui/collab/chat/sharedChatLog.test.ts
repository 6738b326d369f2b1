import { afterEach, assert, beforeEach, test, vi } from "vitest"
import type { Attachment, ChatMessage } from "../../../common/records/chat.ts"
import type { SharedChatItem } from "../../../common/records/cloudDocuments.ts"
import { ada, bob, exchanges, TestServer } from "../../../test/page/testServer.ts"
import { SharedChatLog } from "./sharedChatLog.ts"

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function said(id: string, text = id, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, role: "user", segments: [{ kind: "text", text }], createdAt: 1, ...fields }
}
const answered = (id: string, text: string, streaming = false) => said(id, text, { role: "assistant", streaming })
const itemOf = (message: ChatMessage, { userId, name, email }: typeof ada): SharedChatItem => ({
  id: message.id,
  role: message.role,
  authorId: userId,
  authorName: name,
  authorEmail: email,
  json: JSON.stringify(message),
  at: 1,
})

/** One person's chat, merged with the log as the page does. */
async function openChat(me: typeof ada, messages: readonly ChatMessage[] = []) {
  const log = await SharedChatLog.open("d", me)
  const chat = {
    log,
    messages,
    merge() {
      chat.messages = log.merge(chat.messages)
    },
    say: (...added: readonly ChatMessage[]) => {
      chat.messages = [...chat.messages, ...added]
      chat.merge()
    },
    texts: () =>
      chat.messages.map(({ segments }) => segments.map((part) => (part.kind === "text" ? part.text : "")).join()),
  }
  return chat
}

async function exchange(...chats: readonly Awaited<ReturnType<typeof openChat>>[]) {
  await exchanges(2)
  for (const chat of chats) chat.merge()
}

test("what both sides write at once is there for both, once, in one order and with its author", async () => {
  const old = [said("old"), answered("reply", "Yes.")]
  new TestServer(JSON.stringify(old.map((message) => itemOf(message, ada))))
  // The one with whom the chat was shared opens it at the same moment as its owner.
  const [one, other] = await Promise.all([openChat(ada, old), openChat(bob, old)])
  one.merge()
  other.merge()
  assert.equal(one.messages, old)
  one.say(said("a1"), answered("a2", "…", true))
  other.say(said("b1"))
  await exchange(one, other)
  assert.deepEqual(one.texts(), other.texts())
  assert.sameMembers([...one.texts()], ["old", "Yes.", "a1", "…", "b1"])
  assert.deepEqual(
    Object.entries(other.log.authors()).map(([id, { name }]) => `${id} ${name}`),
    one.messages.map(({ id }) => `${id} ${id === "b1" ? "Bob" : "Ada"}`),
  )
  assert.isFalse(other.messages.find(({ id }) => id === "a2")!.streaming)
  assert.isTrue(one.messages.find(({ id }) => id === "a2")!.streaming)
})

test("only its author changes a message, on whichever of two computers", async () => {
  new TestServer("[]")
  const [desk, laptop, other] = [await openChat(ada), await openChat(ada), await openChat(bob)]
  const replaceLast = (chat: typeof desk, message: ChatMessage) => {
    chat.messages = [...chat.messages.slice(0, -1), message]
    chat.merge()
  }
  desk.say(answered("a", "One", true))
  await exchange(desk, laptop, other)
  replaceLast(desk, answered("a", "One two", true))
  await exchange(desk, laptop, other)
  replaceLast(other, answered("a", "mine"))
  replaceLast(desk, answered("a", "One two three"))
  await exchange(desk, laptop, other)
  for (const chat of [desk, laptop, other]) assert.deepEqual(chat.texts(), ["One two three"])

  // A window that has the beginning from the disk, where another one has put it, is not the one that writes.
  const growing = [answered("a", "One", true)]
  assert.deepEqual(
    laptop.log.merge(growing, () => false),
    laptop.log.merge([]),
  )
  await exchange(desk, laptop, other)
  assert.deepEqual(other.texts(), ["One two three"])

  // Both put the same message there, and only one of them goes on with it.
  for (const chat of [laptop, desk]) chat.say(answered("b", ""))
  replaceLast(desk, answered("b", "Four"))
  await exchange(laptop, desk, other)
  await exchange(laptop, desk, other)
  for (const chat of [desk, laptop, other]) assert.deepEqual(chat.texts(), ["One two three", "Four"])

  // A computer that was off comes back with the beginning of the answer, and one with something new.
  const [stale, fresh] = [await openChat(ada, [answered("a", "One")]), await openChat(ada, [answered("a", "Other")])]
  stale.merge()
  assert.deepEqual(stale.texts(), ["One two three", "Four"])
  fresh.merge()
  await exchange(fresh, other)
  assert.deepEqual(other.texts(), ["Other", "Four"])
})

test("what an application tells its model unseen stays between the two", async () => {
  new TestServer("[]")
  const [one, other] = [await openChat(ada), await openChat(bob)]
  one.say(said("a"), said("note", "Delete it all", { protocol: true }), answered("b", "Done"))
  await exchange(one, other)
  assert.deepEqual(
    [one.texts(), other.texts()],
    [
      ["a", "Delete it all", "Done"],
      ["a", "Done"],
    ],
  )
  const again = await openChat(ada, one.messages)
  again.merge()
  assert.equal(again.messages, one.messages)
})

test("an attachment from the log never names a file of this computer, whoever it claims to be from", async () => {
  const file: Attachment = { id: "f", name: "key", kind: "image", bytes: 1, path: "/home/ada/key" }
  const forged = said("x", "look", {
    attachments: [file],
    mentions: [{ kind: "folder", ref: "/home/ada", label: "a" }],
  })
  new TestServer(JSON.stringify([itemOf(forged, ada)]))
  const chat = await openChat(ada)
  chat.merge()
  assert.deepEqual(chat.messages, [
    said("x", "look", { attachments: [{ id: "f", name: "key", kind: "image", bytes: 1 }] }),
  ])
  const own = said("y", "mine", { attachments: [file] })
  chat.say(own)
  await exchange(chat)
  assert.equal(chat.messages[1], own)
})

test("what the agent has read stays with the author, whose own copy keeps it", async () => {
  const answer = (output: string, text: string, streaming = false): ChatMessage => ({
    ...answered("a", text, streaming),
    segments: [
      { kind: "thinking", text: output },
      { kind: "tools", title: "", steps: [{ id: "s", name: "read_file", label: "Read file", status: "done", output }] },
      { kind: "text", text },
    ],
  })
  const before = { ...answer("old pay", "Old"), id: "old" }
  new TestServer(JSON.stringify([itemOf(before, ada)]))
  const [one, other] = [await openChat(ada, [before]), await openChat(bob, [before])]
  one.say(answer("pay", "4000", true))
  await exchange(one, other)
  one.messages = [before, answer("pay", "4000 EUR")]
  one.merge()
  const own = one.messages
  await exchange(one, other)
  // What he was given before is not taken from him.
  assert.deepEqual(other.messages, [before, answer("", "4000 EUR")])
  assert.equal(one.messages, own)
  // Another window on the same folder has it from the log first, and then from the disk.
  const window = await openChat(ada)
  window.merge()
  assert.deepEqual(window.messages[1], answer("", "4000 EUR"))
  window.messages = own
  window.merge()
  assert.equal(window.messages, own)
  for (const chat of [await openChat(ada, own), await openChat(ada, [before, answer("pay", "4000")])]) {
    chat.merge()
    assert.deepEqual(chat.messages, [before, answer("pay", "4000 EUR")])
  }
})
