import { assert, test } from "vitest"
import type { LiveEdit } from "../../collab/session/liveEdits.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"
import { marksOf, withLiveEdits } from "./recentEdits.ts"

const text = Array.from({ length: 12 }, (_, line) => `line ${line}`).join("\n")
const on = (line: number, who: string): LiveEdit => {
  const from = text.indexOf(`line ${line}`)
  const author = { name: who, userId: who } as LiveEdit["author"]
  return { from, to: from + 4, kind: "insert", author, at: 0 }
}
const lines = (edits: readonly { line0: number; line1: number }[]) => edits.map(({ line0, line1 }) => [line0, line1])

test("neighbouring edits of one person are one, those of two people are not", () => {
  const first = withLiveEdits([], [on(4, "Ada")], text, 0)
  assert.deepEqual(lines(withLiveEdits(first, [on(5, "Ada")], text, 300)), [[4, 6]])
  assert.equal(withLiveEdits(first, [on(5, "Ada")], text, 300)[0]!.at, 300)
  assert.deepEqual(lines(withLiveEdits(first, [on(5, "Bo")], text, 300)), [
    [4, 5],
    [5, 6],
  ])
  assert.deepEqual(lines(withLiveEdits(first, [on(5, "Bo")], text, 1_800)), [[5, 6]])
})

test("of many people the last six are shown", () => {
  const edits = Array.from({ length: 7 }, (_, index) => on(index, `p${index}`))
  assert.deepEqual(
    withLiveEdits([], edits, text, 0).map(({ who }) => who),
    ["p1", "p2", "p3", "p4", "p5", "p6"],
  )
})

test("a deletion marks the line on which it happened", () => {
  const from = text.indexOf("line 10")
  assert.deepEqual(lines(withLiveEdits([], [{ from, to: from, kind: "delete", author: null, at: 0 }], text, 0)), [
    [10, 11],
  ])
})

test("each person has one mark: the section, else the pointer, else the selection", () => {
  const person = { clientId: "a", yClientId: 1, name: "Ada", email: "", avatarUrl: null, color: "#fff", typing: false }
  const section = { path: "p", label: "l" }
  const peers: CollabPeer[] = [
    { ...person, section, hover: section, selection: null },
    { ...person, section: null, hover: section, selection: null },
    { ...person, section: null, hover: null, selection: { from: 0, to: 9 } },
    { ...person, section: null, hover: null, selection: { from: 3, to: 3 } },
  ]
  assert.deepEqual(
    marksOf(peers, [], text, 0).map(({ kind, path, line1 }) => path ?? [kind, line1]),
    ["p", "p", ["peer", 2]],
  )
})
