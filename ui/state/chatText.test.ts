import { expect, test } from "vitest"
import type { Chat, ChatMessage } from "../../common/records/chat.ts"
import { chatSummaryLine, parseSharedChatMessages, plainText, sharedChatAuthors } from "./chatText.ts"
import { sharedChatItems } from "./sharedChats.ts"
import { receivedMessage, withOwnParts } from "./sharedMessage.ts"

const answer = (text: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: text,
  role: "assistant",
  segments: [{ kind: "text", text }],
  createdAt: 1,
  ...fields,
})

const texts = [
  ["<think>hm</think># **Paris** is\n`big`", "Paris is big"],
  ["the **budget**, (`net`).", "the budget, (net)."],
  ["```js\ncode()\n```\n<b>Done</b> ~now~", "Done now"],
  ["See [the plan](a (1).pdf):\n\n| a | b |\n|---|--:|\n| 1 | 2 |\n\nOr [x] | y", "See the plan: a b 1 2 Or [x] | y"],
  ["a < b and b > c", "a < b and b > c"],
] as const

test.each(texts)("%j reads as %j", (text, expected) => expect(plainText(text)).toBe(expected))

const summaries = [
  [[], "No assistant prose yet - only tool calls or interactive widgets."],
  [[answer("`x`"), answer("still", { streaming: true })], "1 response · x"],
  [
    [
      answer("Yes.", {
        segments: [
          { kind: "thinking", text: "Hm." },
          { kind: "text", text: "Yes." },
        ],
      }),
    ],
    "1 response · Yes.",
  ],
  [[answer("one"), answer("y".repeat(361))], `2 responses · last: ${"y".repeat(359)}…`],
] as const

test.each(summaries)("a chat without a summary shows what was answered last", (messages, expected) => {
  expect(chatSummaryLine({ messages })).toBe(expected)
})

test("a shared chat arrives with its authors, and names no file, folder or app of anybody", () => {
  const file = { id: "f", name: "a.txt", kind: "file", bytes: 1, path: "/home/ada/a.txt", modelText: "secret" } as const
  const mentions = [{ kind: "folder", ref: "/home/ada", label: "ada" }] as const
  const message = answer("hi", { role: "user", attachments: [file], mentions })
  const chat = { messages: [message] } as unknown as Chat
  const account = { id: "a1", email: "ada@example.org", displayName: null }
  const content = JSON.stringify(sharedChatItems(chat, account as never))
  expect(content).not.toMatch(/secret|home/)
  const received = answer("hi", { role: "user", attachments: [{ id: "f", name: "a.txt", kind: "file", bytes: 1 }] })
  expect(parseSharedChatMessages(content)).toEqual([received])
  expect(receivedMessage({ ...message, streaming: true })).toEqual({ ...received, streaming: false })
  expect(sharedChatAuthors(content)).toEqual({ hi: { name: account.email, email: account.email, id: "a1" } })
  expect([parseSharedChatMessages("{"), sharedChatAuthors("[1]")]).toEqual([[], {}])
})

test("others get which steps a shared answer took, and not what was read or thought in them", () => {
  const step = { id: "s", name: "read_file", label: "Read file · pay.csv", status: "done" } as const
  const approval = { token: "t", mode: "review", danger: false, outside: false, command: "secret" } as const
  const own = answer("The median is 4000.", {
    segments: [
      { kind: "thinking", text: "secret" },
      {
        kind: "tools",
        title: "Tools",
        steps: [{ ...step, output: "secret", detail: "secret", picture: "secret", approval }, step],
      },
      { kind: "compaction", summary: "secret", messageCount: 4, at: 1 },
      { kind: "text", text: "The median is 4000." },
    ],
  })
  const content = JSON.stringify(sharedChatItems({ messages: [own] } as unknown as Chat, null))
  expect(content).not.toContain("secret")
  const [received] = parseSharedChatMessages(content)
  expect(received!.segments[1]).toEqual({
    kind: "tools",
    title: "Tools",
    // One has ended, the other was cut off.
    steps: [{ ...step, output: "", approval: { ...approval, command: "" } }, step],
  })
  expect(withOwnParts(received!, own)).toEqual(own)
})

const damaged = [
  null,
  { kind: "text", text: 5 },
  { kind: "thinking" },
  { kind: "tools" },
  { kind: "tools", steps: [null] },
  { kind: "question", questions: [{ question: "Why?" }] },
  { kind: "context", label: "a", text: "b", mark: {} },
  { kind: "signin" },
  { kind: "stats", title: "a", engine: "b", stats: {} },
  { kind: "workspace", card: { type: "chats" } },
]

test("what is damaged in a message of somebody else is left out", () => {
  const whole = [{ kind: "text", text: "hi" }, { kind: "artifact", artifactId: "a" }, { kind: "of a later version" }]
  const json = JSON.stringify({ id: "m", attachments: 5, segments: [...whole, ...damaged] })
  expect(parseSharedChatMessages(JSON.stringify([{ json }]))).toEqual([{ id: "m", attachments: [], segments: whole }])
})
