import { assert, test } from "vitest"
import type { Chat } from "../../../common/records/chat.ts"
import { chatFamilies } from "./chatFamilies.ts"

const chat = (id: string, updatedAt: number, parentChatId?: string, more: Partial<Chat> = {}) =>
  ({ id, updatedAt, parentChatId, ...more }) as Chat

const families: readonly (readonly [name: string, chats: readonly Chat[], rows: string])[] = [
  ["no chats", [], ""],
  ["the last changed first", [chat("old", 1), chat("new", 2)], "new old"],
  [
    "forks below their chat",
    [chat("B", 1), chat("B1", 5, "B"), chat("B2", 6, "B"), chat("B11", 7, "B1"), chat("A", 2)],
    "A B -B2 -B1 --B11",
  ],
  [
    "a fork whose chat is archived heads a family",
    [chat("A", 1, undefined, { archived: true }), chat("B", 2, "A")],
    "B",
  ],
  ["a chat that claims to be its own fork", [chat("A", 1, "A")], "A"],
  ["neither the Assistant nor documents", [chat("A", 1, undefined, { isAssistant: true })], ""],
]

for (const [name, chats, rows] of families) {
  test(name, () => {
    const shown = chatFamilies(chats).map(({ chat: { id }, depth }) => "-".repeat(depth) + id)
    assert.equal(shown.join(" "), rows)
  })
}
