import { afterEach, assert, beforeEach, test, vi } from "vitest"
import type { CoEditSession } from "../../collab/session/coEditSession.ts"
import { MirroredSession } from "./MirroredSession.ts"

/** A session whose text others change, and a file that the agent changes. */
function open(sharedText: string, fileText: string) {
  const state = { shared: sharedText, file: fileText, writes: 0 }
  const listeners = new Set<() => void>()
  const session = {
    ytext: { toString: () => state.shared },
    doc: {
      on: (_: "update", fn: () => void) => listeners.add(fn),
      off: (_: "update", fn: () => void) => listeners.delete(fn),
    },
    restore(text: string) {
      state.shared = text
    },
    close: async () => {},
  } as unknown as CoEditSession
  vi.stubGlobal("pmr", { library: { read: async () => state.file } })
  const mirrored = new MirroredSession(session, {
    docId: "doc_a",
    async save(text) {
      state.file = text
      state.writes++
    },
  })
  const type = (text: string) => {
    state.shared = text
    for (const listener of listeners) listener()
  }
  return { state, mirrored, type }
}

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test("the file gets what others wrote while the document was closed", async () => {
  const { state, mirrored } = open("a\nnew", "a")
  await mirrored.start()
  assert.equal(state.file, "a\nnew")
})

test("typing is written once it pauses, and every few seconds while it goes on", async () => {
  const { state, mirrored, type } = open("", "")
  await mirrored.start()
  for (let key = 0; key < 10; key++) {
    type("x".repeat(key + 1))
    await vi.advanceTimersByTimeAsync(100)
  }
  assert.equal(state.writes, 0)
  await vi.advanceTimersByTimeAsync(800)
  assert.deepEqual([state.writes, state.file], [1, "xxxxxxxxxx"])
  for (let key = 0; key < 9; key++) {
    type("y".repeat(key + 1))
    await vi.advanceTimersByTimeAsync(500)
  }
  assert.equal(state.writes, 2)
})

test("neither the agent's edit nor what a teammate typed meanwhile is lost", async () => {
  const { state, mirrored, type } = open("one\ntwo\nthree", "one\ntwo\nthree")
  await mirrored.start()
  state.file = "ONE\ntwo\nthree"
  type("one\ntwo\nthree!")
  await vi.advanceTimersByTimeAsync(1_000)
  assert.equal(state.file, "ONE\ntwo\nthree!")
  assert.equal(state.shared, "one\ntwo\nthree!", "others see the agent's work when it is done")
  type("one\ntwo\nthree!!")
  await mirrored.push(state.file)
  assert.equal(state.shared, "ONE\ntwo\nthree!!")
  assert.equal(state.file, "ONE\ntwo\nthree!!")
})
