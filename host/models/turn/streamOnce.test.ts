import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { assert, test } from "vitest"
import { KnownRepairs } from "../../../common/models/repairs.ts"
import type { EngineEvent, ModelRequest } from "../../../common/records/models.ts"
import { streamOnce } from "./streamOnce.ts"

type Body = Readonly<Record<string, unknown>>
/** Answers the refusal's status and text, or null to accept. With 200 it comes only inside the stream. */
type Judge = (body: Body, path: string) => readonly [status: number, text: string] | null

interface Provider extends AsyncDisposable {
  readonly base: string
  readonly sent: readonly (Body & { path: string })[]
}

async function startProvider(judge: Judge): Promise<Provider> {
  const sent: (Body & { path: string })[] = []
  const http = createServer(async (request, response) => {
    const path = request.url ?? ""
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString()) as Body
    sent.push({ ...body, path })
    const refusal = judge(body, path)
    if (refusal?.[0] === 200) return response.end(`data: {"type":"error","message":"${refusal[1]}"}\n\n`)
    if (refusal) return response.writeHead(refusal[0]).end(JSON.stringify({ error: { message: refusal[1] } }))
    const done = path.endsWith("/responses")
      ? { type: "response.completed", response: {} }
      : { choices: [{ delta: { content: "ok" }, finish_reason: "stop" }] }
    return response.end(`: hello\ndata: {broken\ndata: ${JSON.stringify(done)}\n\ndata: [DONE]\n`)
  })
  await new Promise<void>((resolve) => http.listen(0, "127.0.0.1", resolve))
  return {
    base: `http://127.0.0.1:${(http.address() as AddressInfo).port}`,
    sent,
    [Symbol.asyncDispose]: async () => void http.closeAllConnections(),
  }
}

async function ask(
  { base }: Provider,
  fields: Partial<ModelRequest>,
  { responses = false, known = new KnownRepairs() }: { responses?: boolean; known?: KnownRepairs } = {},
): Promise<EngineEvent[]> {
  const events: EngineEvent[] = []
  const request = {
    model: "m",
    messages: [{ role: "user" as const, content: "Hi" }],
    byo: { base, headers: { Authorization: "Bearer secret" }, responses, reasoning: true },
    ...fields,
  }
  await streamOnce(request, (event) => events.push(event), new AbortController().signal, known)
  return events
}

const refuseField =
  (field: string, text: string): Judge =>
  (body) =>
    body[field] === undefined ? null : [400, text]

const repairCases: readonly (readonly [
  name: string,
  fields: Partial<ModelRequest> & { responses?: boolean },
  judge: Judge,
  field: string,
  sent: readonly unknown[],
])[] = [
  [
    "the highest effort falls back to the one below",
    { reasoning_effort: "max" },
    (body) => (body.reasoning_effort === "max" ? [400, "bad value"] : null),
    "reasoning_effort",
    ["max", "xhigh"],
  ],
  [
    "effort that does not go with tools is switched off by name where the newer protocol is missing",
    { reasoning_effort: "high" },
    (body, path) => {
      if (path === "/responses") return [404, "not found"]
      return body.reasoning_effort === "none" ? null : [400, "use /v1/responses or set reasoning_effort to 'none'"]
    },
    "reasoning_effort",
    ["high", undefined, "none"],
  ],
  [
    "a refused tier walks down its ladder",
    { service_tier: "ultrafast" },
    refuseField("service_tier", "unknown service_tier"),
    "service_tier",
    ["ultrafast", "fast", undefined],
  ],
  [
    "a tier may be refused only inside the stream",
    { service_tier: "ultrafast", responses: true },
    (body) => (body.service_tier ? [200, "service_tier is not available"] : null),
    "service_tier",
    ["ultrafast", "fast", undefined],
  ],
  [
    "the usage option is dropped",
    {},
    refuseField("stream_options", "unknown field include_usage"),
    "stream_options",
    [{ include_usage: true }, undefined],
  ],
  [
    "an effort that the model never takes is left out",
    { reasoning_effort: "high" },
    refuseField("reasoning_effort", "Argument not supported on this model: reasoningEffort"),
    "reasoning_effort",
    ["high", undefined],
  ],
  [
    "a level that the Responses protocol refuses is left to the model",
    { reasoning_effort: "minimal", responses: true },
    (body) =>
      JSON.stringify(body.reasoning).includes("minimal") ? [400, "Unsupported value: reasoning.effort"] : null,
    "reasoning",
    [{ effort: "minimal", summary: "auto" }, { summary: "auto" }],
  ],
  [
    "a limit of the answer goes by its older name",
    { max_completion_tokens: 5 },
    (body) => (body.max_completion_tokens ? [422, '{"loc":["body","max_completion_tokens"]}'] : null),
    "max_tokens",
    [undefined, 4096],
  ],
  [
    "a missing Responses path leads to chat completions",
    { responses: true },
    (_body, path) => (path === "/responses" ? [404, "not found"] : null),
    "path",
    ["/responses", "/chat/completions"],
  ],
]

test.each(repairCases)("%s", async (_name, { responses, ...fields }, judge, field, expected) => {
  await using provider = await startProvider(judge)
  await ask(provider, fields, { responses })
  assert.deepEqual(
    provider.sent.map((body) => body[field]),
    expected,
  )
})

test("what was refused once is left out for the rest of the run", async () => {
  await using provider = await startProvider((body) => {
    if (body.service_tier === "ultrafast") return [400, "no such tier"]
    if (JSON.stringify(body.messages).match(/cache_control/g)?.length === 3) return [400, "too many markers"]
    return null
  })
  const known = new KnownRepairs()
  const fields: Partial<ModelRequest> = {
    model: "anthropic/claude",
    service_tier: "ultrafast",
    messages: [
      { role: "system", content: "Be brief." },
      { role: "user", content: "Hi" },
      { role: "tool", content: "result", tool_call_id: "1" },
    ],
  }
  const first = await ask(provider, fields, { known })
  assert.deepInclude(first, {
    type: "tier_unavailable",
    tier: "ultrafast",
    fallback: "fast",
    detail: JSON.stringify({ error: { message: "no such tier" } }),
  })
  assert.lengthOf(provider.sent, 3)
  assert.deepEqual(await ask(provider, fields, { known }), [{ type: "text", text: "ok" }])
  assert.lengthOf(provider.sent, 4)
})

test("a model is asked for a level that it refused no second time, and for others still", async () => {
  await using provider = await startProvider(refuseField("reasoning_effort", "unknown field reasoning_effort"))
  const known = new KnownRepairs()
  for (const reasoning_effort of ["high", "high", "low"] as const) await ask(provider, { reasoning_effort }, { known })
  assert.deepEqual(
    provider.sent.map((body) => body.reasoning_effort),
    ["high", undefined, undefined, "low", undefined],
  )
})

test("a provider gets nothing but what its schema defines", async () => {
  await using provider = await startProvider(() => null)
  await ask(provider, {
    provider: { sort: "throughput" },
    plugins: [{ id: "web" }],
    orgId: "team",
    max_completion_tokens: 9,
    vrel_chat_title: "Private",
  })
  assert.deepEqual(Object.keys(provider.sent[0] ?? {}).sort(), [
    "max_completion_tokens",
    "messages",
    "model",
    "path",
    "stream",
    "stream_options",
  ])
})
