import { createServer, type RequestListener } from "node:http"
import type { AddressInfo } from "node:net"
import { assert, onTestFinished, test } from "vitest"
import type { ModelMessage } from "../../common/records/models.ts"
import type { ApiClient } from "../../host/api/client.ts"
import { streamCompletion } from "../../host/models/turn/streamCompletion.ts"
import type { RunningServer } from "../../server/startServer.ts"
import { failureOf, openServer, signUp } from "./people.ts"

const tools = [
  { type: "function" as const, function: { name: "read_file", description: "", parameters: { type: "object" } } },
]

async function ask({ base }: RunningServer, client: ApiClient, messages: ModelMessage[], waits: number[] = []) {
  const request = {
    model: "anthropic/claude",
    messages,
    tools,
    apiBase: base,
    accessToken: await client.getAccessToken(),
  }
  return streamCompletion(request as never, () => {}, new AbortController().signal, {
    wait: async (ms) => void waits.push(ms),
  })
}

/** Stands for the provider's address behind the server. */
async function openProvider(answer: RequestListener): Promise<string> {
  const provider = createServer(answer)
  await new Promise<void>((resolve) => provider.listen(0, "127.0.0.1", resolve))
  onTestFinished(() => void provider.close())
  return `http://127.0.0.1:${(provider.address() as AddressInfo).port}/v1`
}

test("a turn with a tool call goes through the proxy", async () => {
  const server = await openServer({
    script: [
      { steps: [{ thinking: "I should look." }, { call: "read_file", args: { path: "notes.md" } }] },
      { when: { tool: "buy milk" }, steps: [{ text: "Your note says: buy milk." }] },
    ],
  })
  const ada = await signUp(server, "ada")
  const question: ModelMessage = { role: "user", content: "What is in my notes?" }
  const first = await ask(server, ada, [question])
  const [call] = first.toolCalls
  assert.deepInclude(call, { name: "read_file", arguments: '{"path":"notes.md"}' })
  const second = await ask(server, ada, [
    question,
    {
      role: "assistant",
      content: "",
      tool_calls: [{ id: call!.id, type: "function", function: { name: call!.name, arguments: call!.arguments } }],
    },
    { role: "tool", tool_call_id: call!.id, content: "buy milk" },
  ])
  assert.equal(second.content, "Your note says: buy milk.")
  assert.equal(server.modelRequests.length, 2)
  assert.notInclude(JSON.stringify(server.modelRequests), (await ada.getAccessToken())!)
})

test("without a model key the turn ends at once with what to do", async () => {
  const server = await openServer()
  const ada = await signUp(server, "ada")
  const waits: number[] = []
  const { message } = await failureOf(ask(server, ada, [{ role: "user", content: "Hello" }], waits))
  assert.match(message, /No model key is set\. Add an OpenRouter key in Settings/)
  assert.deepEqual(waits, [])
})

test("the provider's answer comes unchanged, its refused key as a sentence", async () => {
  const seen: { key: string | undefined; body: Record<string, unknown> }[] = []
  const events = 'data: {"choices":[{"delta":{"content":"Grüße"},"finish_reason":"stop"}]}\n\n'
  const base = await openProvider(async (request, response) => {
    let body = ""
    for await (const chunk of request) body += chunk
    seen.push({ key: request.headers.authorization, body: JSON.parse(body) })
    if (seen.length === 1) response.writeHead(200, { "content-type": "text/event-stream" }).end(events)
    else response.writeHead(401).end('{"error":{"message":"bad key secret"}}')
  })
  const server = await openServer({ modelKey: { base, headers: { Authorization: "Bearer secret" }, model: "tiny" } })
  const token = await (await signUp(server, "ada")).getAccessToken()
  const post = () =>
    fetch(`${server.base}/v1/proxy/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: JSON.stringify({ model: "anthropic/claude", stream: true, max_tokens: 5, plugins: [], vrel_skills: [1] }),
    })
  const answer = await post()
  assert.equal(await answer.text(), events)
  assert.deepEqual(seen, [
    { key: "Bearer secret", body: { model: "tiny", stream: true, stream_options: { include_usage: true } } },
  ])
  const refused = await post()
  assert.equal(refused.status, 403)
  assert.deepEqual(await refused.json(), {
    detail: "The model key was refused. Check it in Settings → Connections → Model providers.",
  })
})

test("a guest pass opens the model proxy and nothing else", async () => {
  const server = await openServer({ script: [{ steps: [{ text: "Welcome" }] }] })
  const guest = { ...(await signUp(server, "ada")) }
  const token = await guest.getGuestToken()
  const ask = (method: string, path: string) =>
    fetch(server.base + path, { method, headers: { authorization: `Bearer ${token}` } }).then(({ status }) => status)
  assert.equal(await ask("POST", "/v1/proxy/chat/completions"), 200)
  assert.equal(await ask("GET", "/v1/me"), 401)
})

test("a recording goes to the provider as a form", async () => {
  let received = ""
  const base = await openProvider(async (request, response) => {
    for await (const chunk of request) received += chunk
    const isKnown = request.url === "/v1/audio/transcriptions" && !received.includes("no speech")
    response.writeHead(isKnown ? 200 : 404, { "content-type": "application/json" }).end('{"text":"Hello there"}')
  })
  const ada = await signUp(await openServer({ modelKey: { base, headers: {} } }), "ada")
  const clip = (text: string) => ({ audio: Buffer.from(text).toString("base64"), format: "webm", language: "en" })
  assert.deepEqual(await ada.transcribeAudio(clip("sound")), { text: "Hello there" })
  assert.match(received, /filename="clip\.webm"[\s\S]*sound[\s\S]*whisper-1[\s\S]*en/)
  assert.deepEqual(await failureOf(ada.transcribeAudio(clip("no speech"))), {
    status: 501,
    message: "This model key cannot transcribe speech.",
  })
})
