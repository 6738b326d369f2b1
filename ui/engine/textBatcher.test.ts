import { assert, test, vi } from "vitest"
import type { ChatMessage } from "../../common/records/chat.ts"
import { createTextBatcher } from "./textBatcher.ts"

test("streamed pieces reach the message together, and in order", () => {
  vi.useFakeTimers()
  let message: ChatMessage = { id: "m", role: "assistant", segments: [], createdAt: 0 }
  let writes = 0
  const batcher = createTextBatcher((change) => {
    message = change(message)
    writes++
  })
  for (const piece of "Hello ") batcher.append("text", piece)
  batcher.append("thinking", "hm")
  batcher.append("text", "you")
  assert.equal(writes, 0)
  vi.advanceTimersByTime(40)
  assert.equal(writes, 1)
  batcher.append("text", "!")
  batcher.update((old) => ({ ...old, segments: [...old.segments, { kind: "tools", title: "Tools", steps: [] }] }))
  batcher.updateSoon((old) => ({ ...old, segments: [...old.segments, { kind: "artifact", artifactId: "a" }] }))
  batcher.append("text", "late")
  assert.equal(writes, 3)
  batcher.flush()
  assert.equal(writes, 4)
  vi.useRealTimers()
  assert.deepEqual(
    message.segments.map((segment) => ("text" in segment ? segment.text : segment.kind)),
    ["Hello ", "hm", "you!", "tools", "artifact", "late"],
  )
})
