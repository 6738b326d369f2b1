import { assert, test } from "vitest"
import { toResponsesBody } from "./responsesApi.ts"

const text = (value: string, type = "input_text") => [{ type, text: value }]

test("a chat-shaped request travels whole on the Responses protocol", () => {
  const body = toResponsesBody({
    model: "gpt-test",
    reasoning_effort: "none",
    temperature: 0.5,
    tools: [{ type: "function", function: { name: "run", description: "" } }, { type: "function" }],
    messages: [
      { role: "system", content: "Be brief." },
      { role: "system", content: "Be kind." },
      {
        role: "user",
        content: [
          { type: "text", text: "Look" },
          { type: "image_url", image_url: { url: "data:image/png;base64,AA" } },
          { type: "input_audio", input_audio: { data: "BB" } },
          { type: "other" },
        ],
      },
      { role: "assistant", content: "", tool_calls: [{ id: "c1", function: { name: "run", arguments: { a: 1 } } }] },
      { role: "tool", tool_call_id: "c1", content: text("done", "text") },
      null,
      { role: "assistant", content: "Fine." },
    ],
  })
  assert.deepEqual(JSON.parse(JSON.stringify(body)), {
    model: "gpt-test",
    input: [
      { role: "developer", content: text("Be kind.") },
      {
        role: "user",
        content: [
          ...text("Look"),
          { type: "input_image", image_url: "data:image/png;base64,AA" },
          { type: "input_audio", input_audio: { data: "BB", format: "wav" } },
        ],
      },
      { type: "function_call", call_id: "c1", name: "run", arguments: '{"a":1}' },
      { type: "function_call_output", call_id: "c1", output: "done" },
      { role: "assistant", content: text("Fine.", "output_text") },
    ],
    stream: true,
    store: false,
    instructions: "Be brief.",
    tools: [{ type: "function", name: "run", parameters: { type: "object", properties: {} }, strict: false }],
    tool_choice: "auto",
    parallel_tool_calls: true,
    reasoning: { effort: "none", summary: "auto" },
  })
})

test("only a model that does not reason gets a temperature", () => {
  const body = toResponsesBody({ model: "m", messages: [], temperature: 0.5, reasoningCapable: false })
  assert.equal(body.temperature, 0.5)
  assert.isUndefined(body.reasoning)
})
