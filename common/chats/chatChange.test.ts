import { expect, test } from "vitest"
import { isSame } from "../isSame.ts"
import type { Chat, ChatMessage } from "../records/chat.ts"
import { beginningOf, changeBetween, withChange } from "./chatChange.ts"
import { mergeChats } from "./mergeChats.ts"

/** "a1 b2": two messages with these ids and times. A capital letter is another text of the same message. */
const messages = (text: string) =>
  text
    .split(" ")
    .filter(Boolean)
    .map((word) => ({ id: word[0]!.toLowerCase(), createdAt: Number(word.slice(1)), segments: word }))
const chat = (text: string, fields: object = {}) =>
  ({
    id: "c",
    artifacts: [],
    messages: messages(text) as unknown as readonly ChatMessage[],
    ...fields,
  }) as unknown as Chat
const textOf = ({ messages }: Chat) => messages.map(({ segments }) => segments).join(" ")

const cases = [
  ["only what has changed travels", "a1 b2", "a1 B2 c3", "a1 b2", "a1 B2 c3"],
  ["what another side has added stays, in the order of time", "a1", "a1 c4 d4", "a1 x3 y3", "a1 x3 y3 c4 d4"],
  ["and comes later when it is later", "a1", "a1 c2 d9", "a1 x3 y3", "a1 c2 x3 y3 d9"],
  ["a message between others keeps its place", "a1 b2", "a1 m9 b2", "a1 b2 x3", "a1 m9 b2 x3"],
  ["a message before all others keeps its place", "b2", "m9 b2", "b2 x3", "m9 b2 x3"],
  ["what was removed is gone, and nothing else", "a1 b2 c3", "a1", "a1 b2 c3 x4", "a1 x4"],
  ["what was removed there and changed here is there", "a1 b2 c3", "a1 B2 c3", "a1 c3", "a1 B2 c3"],
  ["the same change twice", "a1", "A1 b2", "A1 b2", "A1 b2"],
] as const

test.each(cases)("%s", (_name, before, after, theirs, expected) => {
  const change = JSON.parse(JSON.stringify(changeBetween(chat(before), chat(after), isSame)!))
  expect(textOf(withChange(chat(before), change))).toBe(after)
  const beginning = beginningOf(change, chat(theirs))
  expect(textOf(mergeChats(chat(theirs), withChange(beginning, change), beginning))).toBe(expected)
})

test("fields come, change and go, and a chat without changes is left as it is", () => {
  const before = chat("a1", { title: "Old", folder: "/f" })
  const after = chat("a1", { title: "New", archived: true })
  const change = changeBetween(before, after, isSame)!
  expect(change).toMatchObject({ fields: { title: "New", archived: true }, cleared: ["folder"] })
  expect(withChange(before, change)).toEqual(after)
  expect(withChange(after, changeBetween(after, structuredClone(after), isSame)!)).toBe(after)
})

test.each([
  ["another order", "a1 b2", "b2 a1"],
  ["an id that stands twice", "a1 a1", "a1"],
])("%s cannot be told as a change", (_name, before, after) => {
  expect(changeBetween(chat(before), chat(after))).toBeNull()
})
