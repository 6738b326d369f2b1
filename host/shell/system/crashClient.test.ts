import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { gunzipSync } from "node:zlib"
import { afterAll, assert, beforeAll, test, vi } from "vitest"
import { createCrashClient, type HostCrashClient } from "./crashClient.ts"

let service: Server
let client: HostCrashClient
/** The lines of each report that has arrived. */
const reports: string[][] = []

beforeAll(async () => {
  service = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray())
    const text = (request.headers["content-encoding"] === "gzip" ? gunzipSync(body) : body).toString()
    reports.push(text.trim().split("\n"))
    response.end("{}")
  })
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve))
  client = createCrashClient()
})
afterAll(() => void service.close())

test("a report carries what it was given, and nothing of the person or the computer", async () => {
  const report = {
    message: "Bug report: it broke",
    level: "info",
    tags: { "report.type": "user_bug_report" },
    user: { email: "ada@example.org" },
    context: { chatId: "c1" },
    attachment: { filename: "conversation-c1.txt", data: "Hello", type: "text/plain" },
  } as const
  assert.throws(() => client.send(report))
  const { port } = service.address() as AddressInfo
  assert.isTrue(
    client.start({ dsn: `http://key@127.0.0.1:${port}/1`, release: "pelmora@1.0.0", environment: "production" }),
  )
  client.send(report)
  client.fromPage(
    [
      { event_id: "a".repeat(32), dsn: "https://none@none.invalid/1" },
      { type: "event" },
      { message: "A view failed", request: { headers: { "User-Agent": "a browser" } } },
    ]
      .map((line) => JSON.stringify(line))
      .join("\n"),
  )
  await client.flush()
  await vi.waitFor(() => assert.lengthOf(reports, 2), 60_000)

  // The longer one has an attachment.
  const [[, , event = "", attachmentHead = "", attachment] = [], [pageHead = "", , pageEvent = ""] = []] =
    reports.toSorted((a, b) => b.length - a.length)
  const { message, level, tags, user, contexts, server_name, release } = JSON.parse(event)
  assert.deepEqual([message, level, release, server_name], [report.message, "info", "pelmora@1.0.0", undefined])
  assert.deepEqual([tags, user, contexts.bug_report], [report.tags, report.user, report.context])
  assert.equal(JSON.parse(attachmentHead).filename, "conversation-c1.txt")
  assert.equal(attachment, "Hello")
  assert.isUndefined(JSON.parse(pageHead).dsn)
  assert.notInclude(pageEvent, "User-Agent")
  assert.deepInclude(JSON.parse(pageEvent), { message: "A view failed", release: "pelmora@1.0.0" })
})
