import { assert, test } from "vitest"
import type { ModelMessage } from "../records/models.ts"
import { PROVIDERS } from "./providers.ts"
import { assistantMessage, callSorter, growCall, messagesFor } from "./toolRound.ts"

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

const stopped: readonly ModelMessage[] = [
  { role: "user", content: "What do I need?" },
  assistantMessage("", [{ id: "abcdefgh1", name: "read_file", arguments: "{}" }]),
  { role: "tool", tool_call_id: "abcdefgh1", content: "milk" },
  { role: "user", content: "Tell me again." },
]

test("Mistral gets an answer between a tool's result and the user's next message", () => {
  const rolesFor = (id: "mistral" | "openai") => messagesFor(PROVIDERS[id], stopped).map(({ role }) => role)
  assert.deepEqual(rolesFor("mistral"), ["user", "assistant", "tool", "assistant", "user"])
  assert.deepEqual(rolesFor("openai"), ["user", "assistant", "tool", "user"])
})

test.each(["deepseek", "moonshot"] as const)("%s gets thoughts with a call that another model has made", (id) => {
  assert.isNotEmpty(messagesFor(PROVIDERS[id], stopped)[1]?.reasoning_content)
})

const piece = (index: number | undefined, id?: string, name?: string) => ({ index, id, function: { name } })

test.each([
  ["in turn", [piece(0, "a", "x"), piece(0), piece(1, "b", "y"), piece(1)], [0, 0, 1, 1]],
  ["side by side", [piece(0, "a", "x"), piece(1, "b", "y"), piece(0), piece(1)], [0, 1, 0, 1]],
  ["without numbers", [piece(undefined, "a", "x"), piece(undefined, "b", "x")], [0, 1]],
  ["all numbered 0", [piece(0, "a", "x"), piece(0), piece(0, "b", "y"), piece(0)], [0, 0, 1, 1]],
  ["with the id and the name in every piece", [piece(0, "a", "x"), piece(0, "a", "x")], [0, 0]],
])("calls that come %s stay apart", (_name, pieces, positions) => {
  assert.deepEqual(pieces.map(callSorter()), positions)
})

test.each([
  [
    "with its name in every piece",
    [
      { name: "read_file", arguments: '{"path":' },
      { name: "read_file", arguments: '"a"}' },
    ],
  ],
  ["with its arguments as an object", [{ name: "read_file", arguments: { path: "a" } }]],
])("a call that comes %s is read whole", (_name, pieces) => {
  const call = { id: "", name: "", arguments: "" }
  for (const piece of pieces) growCall(call, { function: piece })
  assert.deepEqual(call, { id: "", name: "read_file", arguments: '{"path":"a"}' })
})
