import { assert, test } from "vitest"
import type { ModelMessage } from "../records/models.ts"
import { assistantMessage, messagesFor } from "./toolRound.ts"

const calling = (...ids: string[]) =>
  assistantMessage(
    "",
    ids.map((id) => ({ id, name: "read_file", arguments: "{}" })),
  )
const result = (id: string, content: string): ModelMessage => ({ role: "tool", tool_call_id: id, content })

test("calls that share an id are sent under ids of their own, each with its result", () => {
  const first = [calling("a"), result("a", "one")]
  const sent = messagesFor({}, [
    ...first,
    calling("a", "b", "a"),
    result("a", "two"),
    result("b", "b"),
    result("a", "3"),
  ])
  assert.deepEqual(sent.slice(0, 2), first)
  assert.deepEqual(
    sent[2]!.tool_calls!.map(({ id }) => id),
    ["a_2", "b", "a_3"],
  )
  assert.deepEqual(sent.slice(3), [result("a_2", "two"), result("b", "b"), result("a_3", "3")])
})
