import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { setTimeout as wait } from "node:timers/promises"
import { startApp } from "../test/app.ts"

const WORDS = 1000
const WORDS_PER_SECOND = 200

/**
 * Lets so many answers stream into the page at once, and answers for every word how many milliseconds passed between
 * its byte leaving the server and its event in the page.
 */
export async function streamDelays(answers: number): Promise<number[]> {
  const server = createServer((request, response) => {
    if (request.url === "/v1/proxy/chat/completions") return void speak(response)
    const tokens = { access_token: "a", refresh_token: "r", access_expires_at: new Date(Date.now() + 3_600_000) }
    return response.writeHead(request.url === "/v1/auth/login" ? 200 : 501).end(JSON.stringify(tokens))
  })
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  const { port } = server.address() as AddressInfo
  const app = await startApp({ env: { PMR_API_BASE: `http://127.0.0.1:${port}` } })
  try {
    await app.bridge("api", "login", "ada@example.org", "any")
    return await app.page<number[]>(`(async () => {
      const delays = []
      const stream = () => new Promise((resolve, reject) => {
        pmr.aiStream({ model: "m", messages: [{ role: "user", content: "Speak." }] }, (event) => {
          if (event.type === "text") delays.push(performance.timeOrigin + performance.now() - Number(event.text))
          if (event.type === "done") resolve()
          if (event.type === "error") reject(new Error(event.error))
        })
      })
      await Promise.all(Array.from({ length: ${answers} }, stream))
      return delays
    })()`)
  } finally {
    await app.close()
    server.closeAllConnections()
    server.close()
  }
}

/** Every word is the time at which it was said. */
async function speak(response: ServerResponse): Promise<void> {
  const send = (choice: object) => response.write(`data: ${JSON.stringify({ choices: [choice] })}\n\n`)
  const start = performance.now()
  for (let word = 0; word < WORDS; word++) {
    const dueMs = (word / WORDS_PER_SECOND) * 1000 - (performance.now() - start)
    if (dueMs > 0) await wait(dueMs)
    send({ delta: { content: String(performance.timeOrigin + performance.now()) } })
  }
  send({ delta: {}, finish_reason: "stop" })
  response.end()
}
