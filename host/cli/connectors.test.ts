import { afterEach, assert, beforeEach, test, vi } from "vitest"
import { toolSchema } from "../../common/tools/schema.ts"
import type { ApiClient } from "../api/index.ts"
import { createConnectors } from "./connectors.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const MINUTE = 60_000

function start() {
  const opened: string[] = []
  const answers: unknown[] = []
  const asked: unknown[] = []
  const answer = async (ids?: unknown) => {
    asked.push(ids)
    const next = answers.shift()
    if (next instanceof Error) throw next
    return next
  }
  const server = {
    connectorTools: answer,
    connectorConnect: answer,
    connectorsStatus: answer,
  } as unknown as ApiClient
  const open = async (address: string) => opened.push(address) > 0
  return { answers, asked, opened, connectors: createConnectors(() => server, open) }
}

test("the tools of connected apps are asked for now and then, not at every message", async () => {
  const { answers, asked, connectors } = start()
  const mail = toolSchema("app__mail__send", "Send a message.", {})
  answers.push({ tools: [] }, { tools: [mail] }, new Error("offline"), { tools: [] }, new Error("offline"))
  assert.isEmpty(await connectors.toolSchemas(["mail", "chat"]))
  assert.deepEqual(await connectors.toolSchemas(["mail", "chat"]), [mail], "signing in takes a moment")
  assert.deepEqual(await connectors.toolSchemas(["chat", "mail", ""]), [mail])
  assert.lengthOf(asked, 2)
  vi.advanceTimersByTime(6 * MINUTE)
  assert.deepEqual(await connectors.toolSchemas(["mail", "chat"]), [mail], "the old ones are better than none")
  assert.isEmpty(await connectors.toolSchemas(["mail", "chat"]))
  assert.isEmpty(await connectors.toolSchemas("mail"))
  assert.deepEqual(asked.at(-1), ["mail"])
})

test("connecting opens the sign-in page, and says why it cannot", async () => {
  const { answers, opened, connectors } = start()
  answers.push({ redirect_url: "https://apps.example/sign-in" }, new Error("You are signed out."), new Error("offline"))
  await connectors.connect("mail")
  assert.deepEqual(opened, ["https://apps.example/sign-in"])
  const failure = await connectors.connect("mail").catch((error: Error) => error.message)
  assert.equal(failure, "You are signed out.")
  assert.deepEqual(await connectors.status(), { connectors: [] })
})
