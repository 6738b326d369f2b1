import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, assert, beforeAll, expect, test, vi } from "vitest"
import { CLI_ENGINE_FACTS, CLI_ENGINE_IDS } from "../../common/cliEngines.ts"
import type { Chat, CliEngineId } from "../../common/records/chat.ts"
import { type App, settled, startApp, store } from "../app.ts"
import { FakeAgents } from "../fakeAgents.ts"
import { recordings } from "./recordedTurns.ts"

let app: App
let agents: FakeAgents

beforeAll(async () => {
  app = await startApp({ features: { cliEngines: CLI_ENGINE_IDS }, files: { "notes.md": "buy milk\n" } })
  agents = new FakeAgents(app.home)
  agents.play({})
  await app.page(`${store}.dismissFirstRunConnect()`)
  await app.signUp()
  await app.page(`${store}.createProject("Home", ${JSON.stringify(app.work)})`)
})
afterAll(() => app.close())

const activeChat = `${store}.chats[${store}.activeChatId]`
const turns = () => agents.calls().filter(({ args }) => !["mcp", "debug"].includes(args[0] ?? ""))
const controls = () => app.page<string>(`document.querySelector(".composer").innerHTML`)

async function openChat(engine: CliEngineId): Promise<void> {
  await app.click("New chat")
  await app.click(".composer [title^=Assistant]")
  await app.click(CLI_ENGINE_FACTS[engine].tagline)
}

async function say(text: string): Promise<Chat> {
  const before = await app.page<number>(`${activeChat}.messages.length`)
  await app.click(".composer textarea")
  await app.type(`${text}\n`)
  await app.waitUntil(`${activeChat}.messages.length > ${before} && ${settled}`)
  return app.page<Chat>(activeChat)
}

const answer = [
  { kind: "tools", steps: [{ status: "done", output: "tool-ran\n" }] },
  { kind: "text", text: "Let me look.\n\nSecond paragraph." },
]

const engines = [
  ["claude", "--resume", ["Plan first", "＋ Dir", "Persona"]],
  ["codex", "resume", ["＋ Dir"]],
  ["grok", "-r", []],
] as const

test.each(engines)("%s answers, goes on, and begins anew when it has lost the session", async (engine, resume, own) => {
  const { turn, lostSession } = recordings[engine]
  agents.play(turn(1), turn(2), lostSession, turn(1))
  await openChat(engine)
  const first = await say("One")
  expect(first.messages.at(-1)?.segments).toMatchObject(answer)
  assert.notInclude(turns().at(-1)!.args, resume)

  const { claudeStats } = await say("Two")
  assert.include(turns().at(-1)!.args.join(" "), `${resume} ${first.claudeSessionId}`)
  assert.deepInclude(claudeStats, { contextTokens: 1500, lastInputTokens: 1000, lastCacheReadTokens: 2000 })

  expect((await say("Three")).messages.at(-1)?.segments).toMatchObject(answer)
  assert.notInclude(turns().at(-1)!.args, resume)
  assert.match(turns().at(-1)!.input, /User: Two.*Three$/s)

  // Nothing is offered that it would not obey.
  const shown = await controls()
  const offered = ["Plan first", "＋ Dir", "Persona"].filter((control) => shown.includes(control))
  assert.deepEqual(offered, [...own])
  assert.include(shown, "Full access")
  assert.notInclude(await app.page<string>("document.body.innerText"), "Compact now")
})

test("an agent gets the chat's playbook, and what it saves is shown", async () => {
  await openChat("codex")
  await app.page(`${store}.loadPlaybooks()`)
  const { id, name } = await app.page<{ id: string; name: string }>(`${store}.playbooks.find((one) => one.assetRoot)`)
  await app.page(`${store}.attachPlaybook(${JSON.stringify(id)}, ${store}.activeChatId)`)
  agents.play({ after: "hang" })
  const before = turns().length
  await app.click(".composer textarea")
  await app.type("Write it\n")
  await vi.waitFor(() => assert.lengthOf(turns(), before + 1), 15_000)
  assert.match(turns().at(-1)!.input, new RegExp(`${name}\n\n.*PLAYBOOK ASSET DIRECTORY`, "s"))
  // As the tool server does it, which knows of no chat.
  await app.bridge("invokeTool", "save_document", { path: "notes.md", title: "Shopping" }, app.work, {})
  await app.page(`${store}.stopStreaming(${store}.activeChatId)`)
  await app.waitUntil(`${activeChat}.artifacts.some(({ title }) => title === "Shopping")`)
  await app.page(`${store}.patchUI({ artifactPanelOpen: false })`)
})

test("an agent that nobody is signed in to is signed in from its card, and asked again", async () => {
  await openChat("claude")
  const signIn = {
    says: ["https://claude.ai/oauth/authorize?a=1", "Paste code here if prompted > "],
    after: "hang",
  } as const
  agents.play(
    { says: [{ type: "result", is_error: true, result: "Not logged in · Please run /login" }] },
    signIn,
    recordings.claude.turn(1),
  )
  await say("One")
  await app.waitFor("Claude needs to reconnect")
  await app.waitFor("Paste the code from your browser to finish:")
  assert.deepEqual(turns().at(-1)!.args, ["auth", "login"])
  assert.include(await app.opened(), "https://claude.ai/oauth/authorize?a=1")
  writeFileSync(join(app.home, ".claude/.credentials.json"), '{"token":"made up"}')
  await app.waitFor("Second paragraph.")

  await app.page(`${store}.openConnectSettings("claude")`)
  await app.waitFor("Ready · claude 1.2.3")
  await app.waitFor("Installed - one quick sign-in and you’re set.")
  await app.click("Apps")
  await app.waitFor("The server of this account connects no apps.")
  assert.deepEqual(await app.errors(), [])
})
