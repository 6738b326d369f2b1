import { assert, test } from "vitest"
import type { MessageSegment } from "../../../common/records/chat.ts"
import type { Reply } from "./reply.ts"
import { createToolRows, settledTools } from "./toolRows.ts"

function sampleRows() {
  let segments: readonly MessageSegment[] = []
  const reply: Pick<Reply, "segments" | "changeSegments"> = {
    segments: () => segments,
    changeSegments(change) {
      segments = change(segments)
    },
  }
  const rows = createToolRows(reply as Reply)
  const steps = () => segments.flatMap((segment) => (segment.kind === "tools" ? segment.steps : []))
  const shown = () => steps().map(({ id, label, status }) => `${id} ${label}: ${status}`)
  return { rows, steps, shown }
}

test("one row follows a call from its first letter to its end", () => {
  const { rows, shown } = sampleRows()
  const call = { id: "c1", name: "write_file", arguments: '{"path":"a.md"}' }
  rows.onToolStream(0, "", "write_file", 10)
  assert.deepEqual(shown(), ["call_0 Write file · preparing…: running"])
  rows.onToolStream(0, "c1", "write_file", 512)
  assert.deepEqual(shown(), ["c1 Write file · writing… 512 B: running"])
  rows.onToolStream(0, "c1", "write_file", 2048)
  assert.deepEqual(shown(), ["c1 Write file · writing… 2 KB: running"])
  rows.onToolBegin(call)
  rows.onToolEnd(call, "no", false)
  assert.deepEqual(shown(), ["c1 Write file · a.md: error"])
})

test("a command that failed says how it ended, however long its output is", () => {
  const { rows, steps } = sampleRows()
  const call = { id: "c1", name: "run_shell", arguments: "{}" }
  rows.onToolBegin(call)
  rows.onToolEnd(call, `${"x".repeat(9000)}\n[exit code 2]`, true)
  assert.deepInclude(steps()[0], { status: "done", ending: "exit code 2" })
})

test("cards need no row, and a call that never began leaves none", () => {
  const { rows, steps, shown } = sampleRows()
  rows.onToolStream(0, "c1", "ask_user", 10)
  rows.onToolBegin({ id: "c1", name: "ask_user", arguments: "{}" })
  rows.onToolStream(1, "c2", "list_dir", 2)
  assert.lengthOf(shown(), 1)
  assert.deepEqual(settledTools([{ kind: "tools", title: "Tools", steps: steps() }]), [])
})
