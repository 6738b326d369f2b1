import { assert, test } from "vitest"
import type { ChatMessage, TurnTranscript } from "../../../common/records/chat.ts"
import { fakeModel, messageLine } from "../../../test/page/fakeModel.ts"
import { copyTranscripts } from "./copyTranscripts.ts"
import { loadTurnTranscripts } from "./turnTranscripts.ts"

const answer = (id: string): ChatMessage => ({ id, role: "assistant", segments: [], createdAt: 0 })

test("a fork has what its parent exchanged, also where an older version stored broken arguments", async () => {
  const transcript: TurnTranscript = [
    {
      role: "assistant",
      content: "",
      tool_calls: [{ id: "c", type: "function", function: { name: "write_file", arguments: '{"path": "a' } }],
    },
    { role: "tool", tool_call_id: "c", content: "ERROR" },
  ]
  const stored: Record<string, Record<string, string>> = { parent: { old: JSON.stringify(transcript) } }
  fakeModel([], {
    chatContext: {
      get: async (chatId, ids) =>
        Object.fromEntries(Object.entries(stored[chatId] ?? {}).filter(([id]) => ids.includes(id))),
      async put(chatId, id, messages) {
        stored[chatId] = { ...stored[chatId], [id]: JSON.stringify(messages) }
        return true
      },
      drop: async () => true,
    },
  })
  copyTranscripts("parent", "fork", new Map([["old", "new"]]))
  const { transcripts } = await loadTurnTranscripts("fork", [answer("new"), answer("none")])
  assert.deepEqual([...transcripts.keys()], ["new"])
  assert.deepEqual(transcripts.get("new")!.map(messageLine), [
    'assistant:  → write_file({"arguments":"{\\"path\\": \\"a"})',
    "tool c: ERROR",
  ])
})
