import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, assert, beforeAll, describe, test } from "vitest"
import { BrokenAnswer } from "../../../common/models/modelErrors.ts"
import type { EngineEvent, ModelRequest, ToolSchema } from "../../../common/records/models.ts"
import { eventTaker } from "../../../host/models/turn/answerEvents.ts"
import { RESUME_INSTRUCTION, RESUME_INSTRUCTION_TOOLS, streamCompletion } from "../../../host/models/turn/engine.ts"
import { readAnswer, StreamedAnswer } from "../../../host/models/turn/streamedAnswer.ts"
import type { TurnRequest } from "../../../host/models/turn/turnRequest.ts"
import type { ScriptStep, ScriptTurn } from "../../../server/scriptedModel.ts"
import { type RunningServer, startServer } from "../../../server/startServer.ts"

const protocols = ["chat completions", "Responses"] as const
type Protocol = (typeof protocols)[number]

let folder: string
let server: RunningServer | undefined

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "pelmora-models-"))
})
afterAll(async () => {
  await server?.close()
  rmSync(folder, { recursive: true, force: true })
})

async function answerWith(script: readonly ScriptTurn[]): Promise<RunningServer> {
  await server?.close()
  server = await startServer({ folder, port: 0, script })
  return server
}

const tools: ToolSchema[] = [
  { type: "function", function: { name: "read_file", description: "Reads.", parameters: { type: "object" } } },
]

const requestTo = (base: string, protocol: Protocol, fields: Partial<ModelRequest> = {}): TurnRequest => ({
  model: "gpt-test",
  messages: [{ role: "user", content: "Go on." }],
  tools,
  byo: {
    base: `${base}/provider`,
    headers: { Authorization: "Bearer key-of-a-test-0123456789" },
    responses: protocol === "Responses",
    reasoning: true,
  },
  ...fields,
})

/** Runs one turn; waits are noted and take no time. */
async function run(script: readonly ScriptTurn[], protocol: Protocol, fields?: Partial<ModelRequest>) {
  const { base, modelRequests } = await answerWith(script)
  const events: EngineEvent[] = []
  const waits: number[] = []
  const outcome = await streamCompletion(
    requestTo(base, protocol, fields),
    (event) => events.push(event),
    new AbortController().signal,
    {
      wait: async (ms) => {
        waits.push(ms)
      },
    },
  ).then(
    (result) => ({ result, error: undefined }),
    (error: Error) => ({ result: undefined, error: error.message }),
  )
  const streamed = (type: "text" | "reasoning") =>
    events.map((event) => (event.type === type ? event.text : "")).join("")
  return { ...outcome, events, waits, requests: modelRequests, streamed }
}

const readNotes = { id: "call_a", name: "read_file", arguments: '{"path":"notes.md"}' }
const readPlan = { id: "call_b", name: "read_file", arguments: '{"path":"plan.md"}' }
const callNotes = { call: "read_file", args: { path: "notes.md" }, id: "call_a" } as const
const callPlan = { call: "read_file", args: { path: "plan.md" }, id: "call_b" } as const

const answers: readonly (readonly [name: string, steps: readonly ScriptStep[], expected: object])[] = [
  [
    "text in pieces",
    [{ text: "Grüße aus Köln 👋🏽", pieces: 9 }],
    { content: "Grüße aus Köln 👋🏽", finishReason: "stop" },
  ],
  [
    "thinking before the answer",
    [{ thinking: "Let me see." }, { text: "Yes." }],
    { content: "Yes.", reasoningChars: "Let me see.".length },
  ],
  [
    "two tool calls in pieces",
    [{ text: "I look." }, callNotes, callPlan],
    { content: "I look.", toolCalls: [readNotes, readPlan], finishReason: "tool_calls" },
  ],
  ["an answer cut by its limit", [{ text: "Half" }, { finish: "length" }], { content: "Half", finishReason: "length" }],
]

describe.each(protocols)("%s", (protocol) => {
  test.each(answers)("reads %s", async (_name, steps, expected) => {
    const { result, streamed } = await run([{ steps }], protocol)
    assert.deepOwnInclude(result, expected)
    assert.equal(streamed("text"), result?.content)
    assert.equal(streamed("reasoning").length, result?.reasoningChars)
  })

  test("an answer that breaks off is continued, and every token is counted", async () => {
    const usage = { input: 100, output: 5, cached: 40 }
    const { result, events, requests, streamed } = await run(
      [{ steps: [{ text: "One two " }, { cut: "drop" }] }, { steps: [{ text: "three." }, { usage }] }],
      protocol,
    )
    assert.equal(result?.content, "One two three.")
    assert.equal(streamed("text"), "One two three.")
    assert.equal(result?.usage?.completion_tokens, 5)
    assert.equal(result?.usage?.prompt_tokens_details?.cached_tokens, 40)
    assert.deepEqual(
      events.filter((event) => event.type === "retry").map(({ attempt, maxAttempts }) => [attempt, maxAttempts]),
      [[1, 3]],
    )
    assert.include(JSON.stringify(requests[1]?.body), `${JSON.stringify("One two ").slice(1, -1)}`)
    assert.include(JSON.stringify(requests[1]?.body), RESUME_INSTRUCTION)
  })

  test("a tool call that was cut is asked for whole", async () => {
    const { result, requests } = await run(
      [{ steps: [{ text: "I look." }, { ...callNotes, cutArgs: true }, { cut: "end" }] }, { steps: [callNotes] }],
      protocol,
    )
    assert.deepEqual(result?.toolCalls, [readNotes])
    assert.include(JSON.stringify(requests[1]?.body), RESUME_INSTRUCTION_TOOLS)
  })

  const refusals: readonly (readonly [name: string, refusal: ScriptStep, waits: readonly number[], error: string])[] = [
    ["a 400 ends the turn", { refuse: 400, detail: "no" }, [], "Server 400: no"],
    [
      "a 401 sends the user to the key",
      { refuse: 401, detail: "Incorrect key key-of-a-test-0123456789" },
      [],
      "That provider rejected this API key. Check it in Settings → Connections → Model providers.",
    ],
    ["a 403 does not repeat the key", { refuse: 403, detail: "no key-of-a-test-0123456789" }, [], "Server 403: no …"],
    [
      "a 429 waits as long as it asks, up to 15 s",
      { refuse: 429, detail: "slow down", retryAfter: 30 },
      Array(8).fill(15_000),
      "Server 429: slow down",
    ],
    [
      "a gateway that is down gets nine more tries",
      { refuse: 503, detail: "down", retryAfter: 1 },
      Array(9).fill(12_000),
      "Server 503: down",
    ],
  ]
  test.each(refusals)("%s", async (_name, refusal, waits, error) => {
    const outcome = await run([{ repeat: true, steps: [refusal] }], protocol)
    assert.equal(outcome.error, error)
    assert.deepEqual(outcome.waits, waits)
  })

  test("another model takes over when one is gone, keeps failing or keeps breaking off, but not after a limit", async () => {
    const script: ScriptTurn[] = [
      { when: { model: "gone" }, steps: [{ refuse: 503, detail: "Model gone is not available" }] },
      { when: { model: "busy" }, repeat: true, steps: [{ refuse: 429, detail: "slow down" }] },
      { when: { model: "free" }, steps: [{ refuse: 429, detail: "free-models-per-day", retryAfter: 7_200 }] },
      { when: { model: "broken" }, repeat: true, steps: [{ refuse: 500, detail: "oops" }] },
      { when: { model: "cut" }, repeat: true, steps: [{ text: "Half" }, { cut: "drop" }] },
      { when: { model: "spare" }, repeat: true, steps: [{ text: "Here." }] },
    ]
    const moved = await run(script, protocol, { model: "gone", fallbackModels: ["", "gone", "spare"] })
    assert.equal(moved.result?.modelUsed, "spare")
    assert.deepEqual(moved.events[0], { type: "fallback", from: "gone", to: "spare", reason: "HTTP 503" })
    const limited = await run(script, protocol, { model: "busy", fallbackModels: ["spare"] })
    assert.equal(limited.error, "Server 429: slow down")
    assert.isAtLeast(Math.min(...limited.waits), 2_000)
    const usedUp = await run(script, protocol, { model: "free", fallbackModels: ["spare"] })
    assert.deepEqual([usedUp.error, usedUp.waits], ["Server 429: free-models-per-day", []])
    const cut = await run(script, protocol, { model: "cut", fallbackModels: ["spare"] })
    assert.deepEqual(
      cut.events.flatMap(({ type }) => (type === "text" ? [] : [type])),
      ["retry", "retry", "retry", "fallback"],
    )
    const given = await run(script, protocol, { model: "broken", fallbackModels: ["spare"] })
    assert.equal(given.result?.modelUsed, "spare")
    assert.lengthOf(given.waits, 3)
  })

  test("a cancelled turn ends at once and sends nothing more", async () => {
    const { base, modelRequests } = await answerWith([{ repeat: true, steps: [{ text: "One" }, { waitMs: 60_000 }] }])
    const cancel = new AbortController()
    const turn = streamCompletion(requestTo(base, protocol), () => cancel.abort(), cancel.signal)
    const error = await turn.then(
      () => null,
      (failure: Error) => failure,
    )
    assert.equal(error?.name, "AbortError")
    assert.lengthOf(modelRequests, 1)
  })

  test("a stream may be cut at any byte", async () => {
    const steps: ScriptStep[] = [{ thinking: "Hm." }, { text: "Grüße 👋" }, callNotes]
    const { base } = await answerWith([{ repeat: true, steps }])
    const path = protocol === "Responses" ? "responses" : "chat/completions"
    const response = await fetch(`${base}/provider/${path}`, {
      method: "POST",
      headers: { "Content-Type": "application/json", Authorization: "Bearer any" },
      body: JSON.stringify({ model: "m", stream: true, tools, messages: [], input: [] }),
    })
    const bytes = new Uint8Array(await response.arrayBuffer())
    const whole = await read(protocol, [bytes])
    assert.deepEqual(whole.calls, [readNotes])

    for (let at = 0; at <= bytes.length; at++) {
      const joined = await read(protocol, [bytes.subarray(0, at), bytes.subarray(at)])
      assert.deepEqual(joined, whole, `joined at byte ${at}`)
      const cut = await read(protocol, [bytes.subarray(0, at)])
      assert.isTrue(whole.text.startsWith(cut.text), `text cut at byte ${at}`)
      if (cut.finished) assert.deepEqual(cut.calls, whole.calls, `calls cut at byte ${at}`)
    }
  })
})

async function read(protocol: Protocol, chunks: readonly Uint8Array[]) {
  async function* body() {
    yield* chunks
  }
  let text = ""
  const answer = new StreamedAnswer((event) => {
    if (event.type === "text") text += event.text
  }, 0)
  try {
    const request = {
      model: "m",
      messages: [],
      protocol: protocol === "Responses" ? ("responses" as const) : undefined,
    }
    const result = await readAnswer(body(), answer, eventTaker(request))
    return { text, finished: true, calls: result.toolCalls }
  } catch (error) {
    assert.instanceOf(error, BrokenAnswer)
    return { text, finished: false, calls: [] }
  }
}
