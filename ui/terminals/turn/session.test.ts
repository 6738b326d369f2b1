import { expect, test } from "vitest"
import type { Chat, ChatMessage } from "../../../common/records/chat.ts"
import { buildHistoryReplay } from "./historyReplay.ts"
import { sessionOf } from "./session.ts"

const chat = (fields: Partial<Chat>) => ({ id: "c", messages: [], ...fields }) as unknown as Chat
const fork = { claudeSessionId: "s", cliSessionBorrowed: true, forkPointIndex: 2 } as const
const parent = (length: number, claudeSessionId = "s") => chat({ claudeSessionId, messages: Array(length).fill({}) })

const cases = [
  ["a new chat has none", {}, undefined, "fresh"],
  ["the same folder goes on", { claudeSessionId: "s", claudeSessionCwd: "/a" }, undefined, "s"],
  ["another folder begins anew", { claudeSessionId: "s", claudeSessionCwd: "/b" }, undefined, "fresh moved"],
  ["a fork copies its parent's", fork, parent(2), "s borrowed"],
  ["not after the parent has gone on", fork, parent(4), "fresh"],
  ["nor with the parent's next one", fork, parent(2, "t"), "fresh"],
  ["nor without the parent", fork, undefined, "fresh"],
] as const

test.each(cases)("of a session: %s", (_name, fields, above, expected) => {
  const { sessionId, isBorrowed, isFresh, hasMoved } = sessionOf("claude", chat(fields), above, "/a")
  const words = [sessionId, isBorrowed && "borrowed", isFresh && "fresh", hasMoved && "moved"]
  expect(words.filter(Boolean).join(" ")).toBe(expected)
})

const said = (text: string) => ({ role: "user", segments: [{ kind: "text", text }] }) as unknown as ChatMessage
const lengths = [
  [[10, 10], /<\/?conversation_history>/, 2],
  [[20_000, 10_000, 10_000], /\[1 earliest message omitted to fit\]/, 2],
  [[10, 50_000], /\[1 earliest message omitted to fit\]/, 1],
  [[10, 10, 50_000], /\[2 earliest messages omitted to fit\]/, 1],
] as const

test.each(lengths)("of messages of %j characters the newest are told", (sizes, expected, count) => {
  const replay = buildHistoryReplay(
    sizes.map((size) => said("x".repeat(size))),
    [],
  )
  expect(replay).toMatch(expected)
  expect(replay.match(/User: /g)).toHaveLength(count)
})

test("without messages nothing is told", () => expect(buildHistoryReplay([], [])).toBe(""))
