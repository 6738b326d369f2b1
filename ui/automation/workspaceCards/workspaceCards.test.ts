import { assert, test } from "vitest"
import type { Chat } from "../../../common/records/chat.ts"
import { flattenForkTree } from "./forkTree.ts"

const chat = (id: string, createdAt: number, parentChatId?: string) => ({ id, createdAt, parentChatId }) as Chat
const trees: readonly [name: string, chats: readonly Chat[], rows: string][] = [
  [
    "forks stand below their chat, oldest first",
    [chat("c", 3, "a"), chat("a", 1), chat("b", 2, "a"), chat("d", 4, "b")],
    "a0 b1 d2 c1",
  ],
  [
    "a chat without its parent is a root, one that names itself too",
    [chat("a", 1, "gone"), chat("b", 2, "b")],
    "a0 b0",
  ],
  ["a ring of forks is left out", [chat("a", 1, "b"), chat("b", 2, "a"), chat("c", 3)], "c0"],
]
for (const [name, chats, rows] of trees) {
  test(name, () => {
    const shown = flattenForkTree(chats).map(({ chat: { id }, depth }) => `${id}${depth}`)
    assert.equal(shown.join(" "), rows)
  })
}
