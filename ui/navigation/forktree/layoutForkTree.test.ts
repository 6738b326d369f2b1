import { assert, test } from "vitest"
import { layoutForkTree } from "./layoutForkTree.ts"

const chat = (id: string, createdAt: number, parentChatId?: string, ...linkedChatIds: string[]) => ({
  id,
  title: id,
  createdAt,
  linkedChatIds,
  ...(parentChatId && { parentChatId }),
})

type Chats = Parameters<typeof layoutForkTree>[0]
const drawings: readonly (readonly [name: string, chats: Chats, places: string, size: string])[] = [
  ["nothing", [], "", "96x96"],
  ["one chat", [chat("A", 1)], "A 160,48", "360x240"],
  [
    "each chat stands over its forks",
    [chat("R2", 9), chat("A1", 4, "A"), chat("B", 3, "R"), chat("A", 2, "R"), chat("R", 1)],
    "R 287,48 A 160,202 A1 160,356 B 414,202 R2 702,48",
    "862x488",
  ],
  ["trees stand by age", [chat("Z", 3), chat("Y", 2), chat("X", 1)], "X 160,48 Y 448,48 Z 736,48", "896x240"],
  [
    "linked trees stand together",
    [chat("X", 1), chat("Y", 2), chat("Z", 3, undefined, "X", "gone")],
    "X 160,48 Z 448,48 Y 736,48",
    "896x240",
  ],
  [
    "a link from a fork joins its tree",
    [chat("X", 1), chat("Y", 2), chat("Z", 3), chat("Z1", 4, "Z", "X")],
    "X 160,48 Z 448,48 Z1 448,202 Y 736,48",
    "896x334",
  ],
  [
    "a ring has no place, its own parent is a root",
    [chat("A", 1, "B"), chat("B", 2, "A"), chat("C", 3, "C")],
    "C 160,48",
    "360x240",
  ],
  ["one moment is ordered by title", [chat("b", 1), chat("a", 1)], "a 160,48 b 448,48", "608x240"],
]

for (const [name, chats, places, size] of drawings) {
  test(name, () => {
    const { byId, width, height } = layoutForkTree(chats)
    assert.equal([...byId].map(([id, { centerX, topY }]) => `${id} ${centerX},${topY}`).join(" "), places)
    assert.equal(`${width}x${height}`, size)
  })
}

test("a thousand chats are laid out within a frame", () => {
  const many = Array.from({ length: 1000 }, (_, i) => chat(`c${i}`, i, i % 5 ? `c${i - (i % 5)}` : undefined))
  // The best of several, because a busy machine may take any one of them off its processor.
  const times = Array.from({ length: 5 }, () => {
    const start = performance.now()
    layoutForkTree(many)
    return performance.now() - start
  })
  assert.isBelow(Math.min(...times), 50)
})
