import { assert, test } from "vitest"
import { type ChatRequest, KnownRepairs, sendRepaired } from "./repairs.ts"

const request: ChatRequest = {
  model: "m",
  messages: [{ role: "user", content: [{ type: "image_url", image_url: { url: "data:" } }] }],
  tools: ["read_file", "edit"].map((name) => ({
    type: "function",
    function: { name, description: "", parameters: {} },
  })),
  temperature: 1,
  reasoning_effort: "medium",
}

test.each([
  ["an empty account", { message: "Your credit balance is too low. Upgrade your plan or edit your limit." }],
  [
    "a wrong order of messages",
    { message: "An assistant message with 'tool_calls' must be followed by tool messages." },
  ],
  ["what the model has written", { message: "Failed to call a function.", failed_generation: "read_file temperature" }],
])("a refusal for %s takes no field and no tool out of the request", async (_name, error) => {
  const sent: ChatRequest[] = []
  const hooks = { known: new KnownRepairs(), onRepair() {} }
  await sendRepaired(request, "http://127.0.0.1", hooks, async (asked) => {
    sent.push(asked)
    return { kind: "refused", status: 400, text: JSON.stringify({ error }) }
  })
  // The picture may be what was refused.
  assert.lengthOf(sent, 2)
  for (const { messages, ...others } of sent) assert.deepEqual({ ...others, messages: request.messages }, request)
})
