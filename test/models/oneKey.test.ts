import { assert, onTestFinished, test } from "vitest"
import type { RoutineRun } from "../../common/records/automation.ts"
import type { Chat } from "../../common/records/chat.ts"
import { type App, settled, startApp, store } from "../app.ts"
import { calls, type PlayedProvider, type ProviderRequest, playProvider, says } from "../parts/models/playedProvider.ts"

const activeChat = `${store}.chats[${store}.activeChatId]`

async function startWith(env: Record<string, string>): Promise<App> {
  const app = await startApp({ env: { PMR_MODEL_SCRIPT: "", ...env }, files: { "note.txt": "buy milk" } })
  onTestFinished(() => app.close())
  await app.signUp()
  return app
}

async function connect(app: App, provider: string): Promise<void> {
  await app.page(`${store}.openModelSettings()`)
  await app.waitFor("OPENAI_API_KEY value")
  if (provider !== "OpenAI") {
    await app.click("Provider")
    await app.click(provider)
    await app.click("API key")
  }
  await app.type("key-0123456789\n")
  await app.waitFor(`${provider} is connected`)
}

async function send(app: App, text: string, answer: string): Promise<void> {
  await app.click("Message")
  await app.type(`${text}\n`)
  await app.waitFor(answer)
  await app.waitUntil(settled)
}

const routineOn = (model: string) => ({
  id: "rt_own",
  name: "Own",
  prompt: "Go.",
  model,
  schedule: { repeat: "daily" },
})

const workflowOn = (model: string) => ({
  id: "wf_own",
  name: "Own",
  steps: [
    { id: "one", type: "llm", title: "One", model },
    { id: "team", type: "subagent", title: "Team", synthesizeModel: model, agents: [{ id: "a", name: "A", model }] },
  ],
})

const systemOf = ({ messages }: ProviderRequest) => String(messages[0]?.content)
const agentRequests = ({ answered }: PlayedProvider) => answered.filter(({ tools }) => tools?.length)
const replyLabel = (app: App) => app.page<string>(`[...document.querySelectorAll(".routed")].at(-1).textContent`)

test("an OpenAI key alone runs the Assistant, Auto, titles, compaction, Deep Dive and routines, and searches nothing", async () => {
  const provider = await playProvider(["gpt-4o", "gpt-5.4-mini", "gpt-5.5", "whisper-1"], (request) => {
    const last = request.messages.at(-1)
    if (last?.role === "tool") return says(`The tool said: ${last.content}`)
    if (String(last?.content).includes("Use Claude")) return calls("set_chat_config", { model: "Claude Opus 5.5" })
    if (request.tools?.length) {
      return String(last?.content).includes("weather")
        ? calls("web_search", { query: "rain" })
        : says("At your service.")
    }
    // It thinks first, and its thoughts count against the limit.
    if (Number(request.max_completion_tokens) < 100) return says("")
    if (systemOf(request).includes("stopping condition")) return says("YES")
    if (systemOf(request).includes("You route one message")) return says('{"model":"claude-haiku-4-5"}')
    return says(/title/i.test(systemOf(request)) ? "Small Talk" : "A finding that is worth reading. ".repeat(5))
  })
  const app = await startWith({ PMR_PROVIDER_BASE: provider.base })
  await connect(app, "OpenAI")

  await app.press("Control+j")
  await app.click(".assistant-dock textarea")
  await app.type("Hello\n")
  await app.waitFor("At your service.")
  assert.include(systemOf(agentRequests(provider)[0]!), "You are running as GPT 5.5 (OpenAI)")
  assert.equal(await replyLabel(app), "GPT 5.5")
  await app.press("Control+j")

  await app.page(`${store}.setNav("sessions"), ${store}.createChat()`)
  await send(app, "How is the weather?", "cannot search the web. An OpenRouter key can")
  assert.equal(await replyLabel(app), "GPT 5.4 Mini")
  assert.equal(agentRequests(provider).at(-1)?.model, "gpt-5.4-mini")
  await app.waitUntil(`${activeChat}.title === "Small Talk"`)

  await app.press("Control+j")
  await app.click(".assistant-dock textarea")
  await app.type("Use Claude there\n")
  await app.waitFor("GPT 5.5 would answer in its place")
  await app.press("Control+j")

  await app.click("Model")
  await app.waitFor("My models")
  const offered = await app.page<string[]>(
    `[...document.querySelectorAll("[role=option]")].map((row) => row.innerText)`,
  )
  assert.deepEqual(
    offered.map((text) => text.split("\n")[0]?.trim()),
    ["Auto Recommended", "GPT 4o", "GPT 5.4 Mini", "GPT 5.5"],
  )
  await app.press("Escape")

  for (let turn = 2; turn <= 6; turn++) {
    await app.page(`${store}.sendMessage("Go on, please.")`)
    await app.waitUntil(`${activeChat}.messages.length === ${turn * 2} && ${settled}`)
  }
  await app.page(`${store}.sendMessage("/compact")`)
  await app.waitUntil(`${activeChat}.compaction?.summary.includes("worth reading") && ${settled}`)

  await app.page(`${store}.setChatDeepDive(${store}.activeChatId, "high")`)
  await app.page(`${store}.sendMessage("Think it through.")`)
  await app.waitUntil(`!${activeChat}.deepDive && ${settled}`)
  const card = (await app.page<Chat>(activeChat)).messages.at(-1)?.segments.find(({ kind }) => kind === "deepdive")
  assert.deepNestedInclude(card, { status: "done", "rounds[0].model": "gpt-5.5" })

  await app.bridge("routines.save", { ...routineOn("claude-sonnet-5"), enabled: true, stopWhen: "It has answered" })
  await app.bridge("routines.fire", "rt_own")
  await app.waitUntil(`pmr.routines.list().then(([one]) => one.disabledReason?.includes("condition was met"))`)

  await app.page(`${store}.saveWorkflow(${JSON.stringify(workflowOn("claude-sonnet-5"))})`)
  await app.click("Workflows")
  await app.waitUntil(`document.querySelector(".step-card small")?.textContent === "GPT 5.5"`)
  await app.page(`${store}.setNav("sessions"), ${store}.setChatModel(${store}.activeChatId, "claude-sonnet-5")`)
  await app.resize(390, 844)
  await app.waitFor(".phone-screen")
  await app.click("Small Talk")
  await app.click("More")
  await app.waitFor("Model — GPT 5.5")
  assert.deepEqual(await app.errors(), [])
})

test("Gemini gets its signatures back; a provider that was away returns; its chats, routines and steps outlive the key", async () => {
  const signed = { extra_content: { google: { thought_signature: "sealed thought" } } }
  const provider = await playProvider(["models/gemini-3.1-pro-preview", "models/gemini-3.5-flash"], (request) => {
    // As it is with a free key.
    if (request.model.includes("-pro")) {
      const error = {
        message: "You exceeded your current quota. limit: 0, model: gemini-3.1-pro. Please retry in 25.4s.",
      }
      return { status: 429, body: [{ error }] }
    }
    const made = request.messages.flatMap((message) => message.tool_calls ?? [])
    if (!made.every((call) => JSON.stringify(call).includes("sealed thought"))) {
      return { status: 400, body: [{ error: { message: "Function call is missing a thought_signature." } }] }
    }
    if (!request.tools?.length) return says("Shopping")
    return made.length ? says("You need milk.") : calls("read_file", { path: "note.txt" }, signed)
  })
  const app = await startWith({ PMR_PROVIDER_BASE: provider.base })
  await app.page(`${store}.createProject("Home", ${JSON.stringify(app.work)})`)
  await connect(app, "Google Gemini")
  await app.press("Control+j")
  await app.click(".assistant-dock textarea")
  await app.type("Hello\n")
  await app.waitFor("You need milk.")
  await app.waitUntil(settled)
  assert.equal(await replyLabel(app), "Gemini 3.5 Flash")
  await app.press("Control+j")
  await app.click("Start a chat")
  await send(app, "What do I need?", "You need milk.")
  assert.equal(agentRequests(provider).at(-1)?.model, "gemini-3.5-flash")
  assert.lengthOf(provider.refused, 1)

  await app.page(`${store}.setChatModel(${store}.activeChatId, ${store}.byoModels[0].id)`)
  provider.isAway = true
  await app.bridge("envKeys.refreshCatalog")
  await app.page(`${store}.refreshByoModels()`)
  assert.notMatch(await app.page<string>("document.body.innerText"), /No model can answer|byo:/)
  provider.isAway = false
  await app.click("Model")
  await app.waitFor("Gemini 3.5 Flash")
  await app.press("Escape")

  const { model } = await app.page<Chat>(activeChat)
  await app.page(`${store}.saveWorkflow(${JSON.stringify(workflowOn(model))})`)
  await app.bridge("routines.save", routineOn(model))
  await app.page(`${store}.openModelSettings()`)
  await app.click("Refresh models")
  await app.waitFor("Refreshed — 2 models across your accounts.")
  await app.click("Remove this account")
  await app.click(".dialog .danger.button")
  await app.waitUntil(`${activeChat}.model === "auto" && ${store}.lastChatConfig.model === "auto"`)
  await app.waitUntil(`pmr.routines.list().then(([one]) => one.model === "auto")`)
  await app.waitUntil(`pmr.workflows.list().then((all) => !JSON.stringify(all).includes("byo:"))`)
  await app.click("Sessions")
  await app.waitFor("No model can answer yet.")
  const labels = `document.querySelectorAll(".routed").length`
  const before = await app.page(labels)
  await send(app, "Who is there?", "No model key is set.")
  assert.equal(await app.page(labels), before, "nobody has chosen a model")
  assert.deepEqual(await app.errors(), [])
})

test("a model at an address of one's own answers under its own name, within its own context, at the cost that it tells", async () => {
  const usage = { prompt_tokens: 9, cost: 0.02 }
  const provider = await playProvider([{ id: "local-1", max_model_len: 65_000 }, "local-2"], () => [
    { choices: [{ delta: { content: "Here I am." }, finish_reason: "stop" }], usage },
  ])
  const app = await startWith({ PMR_MODEL_BASE: `${provider.base}/`, PMR_MODEL_NAME: "local-1" })
  await app.page(`${store}.createChat()`)
  await send(app, "Who is there?", "Here I am.")
  assert.equal(await replyLabel(app), "local-1")
  assert.include(systemOf(agentRequests(provider)[0]!), "You are running as local-1")
  assert.equal(await app.page(`${activeChat}.claudeStats.contextWindow`), 65_000)
  await app.bridge("routines.save", { ...routineOn("auto"), maxUsdTotal: 5 })
  await app.bridge("routines.fire", "rt_own")
  const run = await app.waitUntil<RoutineRun>(`pmr.routines.runs("rt_own").then(([run]) => run?.endedAt && run)`)
  assert.equal(run.costUsd, 0.02)
  assert.notProperty(run, "isCostUnknown")
})
