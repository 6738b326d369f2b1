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
  ["what the model has written", { message: "Wrong words.", failed_generation: "read_file temperature" }],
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

const levels: readonly [asked: string, refusal: string, sent: string | undefined][] = [
  [
    "max",
    "'reasoning_effort' does not support 'max' with this model. Supported values are: 'none', 'low', 'medium', 'high'.",
    "high",
  ],
  ["medium", "reasoning_effort: Input should be 'high' or 'none'", "high"],
  ["low", "reasoning_effort: Input should be 'high' or 'none'", "none"],
  ["high", "`reasoning_effort` must be one of `none` or `default`", undefined],
  ["high", "Argument not supported on this model: reasoningEffort", undefined],
  ["high", "Tools need no thinking: set reasoning_effort to 'none'.", "none"],
  ["none", "Unsupported value: 'none'. The effort can be 'low' or 'high'.", "low"],
]
test.each(levels)("the level %s, refused with “%s”, becomes %s", async (asked, refusal, expected) => {
  const hooks = { known: new KnownRepairs(), onRepair() {} }
  const sent: unknown[] = []
  await sendRepaired({ ...request, reasoning_effort: asked }, "", hooks, async ({ reasoning_effort: effort }) => {
    sent.push(effort)
    return sent.length === 1 ? { kind: "refused", status: 400, text: refusal } : { kind: "ok" }
  })
  assert.deepEqual(sent, [asked, expected])
})

const tooMany: readonly [refusal: string, left: string][] = [
  [
    "Invalid 'tools': array too long. Expected an array with maximum length 3, but got an array with length 4 instead.",
    "read_file edit mcp__a",
  ],
  ["'tools' : maximum number of items is 3", "read_file edit mcp__a"],
  ["Too many tools: 4 were sent, and the limit is 2.", "read_file edit"],
  ["Invalid 'tools[1].function.name': string too long. Expected a string with maximum length 3.", ""],
  ["Invalid 'messages': array too long. Expected an array with maximum length 3.", ""],
]
test.each(tooMany)("after “%s” these tools are sent: %s", async (refusal, expected) => {
  const [notices, sent]: string[][] = [[], []]
  const hooks = { known: new KnownRepairs(), onRepair: (...[, , , notice]: unknown[]) => notices!.push(String(notice)) }
  const tools = ["mcp__a", "read_file", "mcp__b", "edit"].map((name) => ({
    type: "function" as const,
    function: { name, description: "", parameters: {} },
  }))
  await sendRepaired({ ...request, tools }, "", hooks, async ({ tools: given = [] }) => {
    sent!.push(given.map((tool) => tool.function.name).join(" "))
    return sent!.length === 1 ? { kind: "refused", status: 400, text: refusal } : { kind: "ok" }
  })
  if (expected) assert.equal(sent![1], expected)
  assert.equal(/takes \d tools at once/.test(notices!.join()), expected !== "")
})

test("a picture that a model has refused is not sent to it again, another one is", async () => {
  const hooks = { known: new KnownRepairs(), onRepair() {} }
  const sent: string[] = []
  const ask = (...urls: string[]) => {
    const content = urls.map((url) => ({ type: "image_url" as const, image_url: { url } }))
    return sendRepaired({ ...request, messages: [{ role: "user", content }] }, "", hooks, async ({ messages }) => {
      const told = JSON.stringify(messages)
      sent.push(["broken", "fine"].filter((name) => told.includes(name)).join(" and "))
      return told.includes("broken") ? { kind: "refused", status: 400, text: "Unable to process it." } : { kind: "ok" }
    })
  }
  // Which of two was refused, nobody says.
  await ask("data:broken", "data:fine")
  await ask("data:fine")
  await ask("data:broken")
  await ask("data:broken", "data:fine")
  assert.deepEqual(sent, ["broken and fine", "", "fine", "broken", "", "fine"])
})
