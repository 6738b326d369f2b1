import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { Workflow } from "../../../common/records/automation.ts"
import type { Chat, MessageSegment } from "../../../common/records/chat.ts"
import type { CliEngineEvent, CliTurnRequest, SetupEvent } from "../../../common/records/terminals.ts"
import { useAppStore } from "../../state/store.ts"
import { firstState } from "../../state/workspaceState.ts"
import { startCommandLineEngines } from "../index.ts"
import "./runCliTurn.ts" // else the first test waits for it

// Switched off in this build.
vi.hoisted(() => Object.assign(globalThis, { __pmrFeatures: { cliEngines: ["claude", "codex", "grok"] } }))

type Events = readonly CliEngineEvent[]

const act = useAppStore.getState()
const usage = { input: 10, output: 2, cacheRead: 1, cacheCreate: 0 }
const done = (sessionId = "s1", costUsd = 0): CliEngineEvent => ({
  ...{ type: "done", result: "", sessionId, usage, costUsd },
  ...{ contextTokens: 11, contextWindow: 0 },
})
const says = (text: string, sessionId?: string): Events => [{ type: "text", text }, done(sessionId)]
const fails = (error: string): Events => [{ type: "error", error }]
const fence = (name: string, body: unknown) => `\n\`\`\`${name}\n${JSON.stringify(body)}\n\`\`\``

let requests: (CliTurnRequest & { readonly engine: string })[]
let streams: Events[]
let setupEvents: SetupEvent[]

beforeEach(() => {
  vi.useFakeTimers()
  useAppStore.setState(firstState())
  requests = []
  streams = []
  setupEvents = []
  startCommandLineEngines()
  vi.stubGlobal("pmr", {
    isDesktop: true,
    cliStream(engine: string, request: CliTurnRequest, onEvent: (event: CliEngineEvent) => void) {
      requests.push({ engine, ...request })
      const events = streams.shift() ?? []
      setTimeout(() => events.forEach(onEvent))
      return () => {}
    },
    setup: {
      stream(_tool: string, action: string, onEvent: (event: SetupEvent) => void) {
        setupEvents.push({ type: "log", text: action })
        onEvent({ type: "done", signedIn: true })
        return () => {}
      },
    },
    invokeTool: async (name: string) => ({
      ok: true,
      result: JSON.stringify({ converted: 1, files: [{ source: name }] }),
    }),
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const chatOf = (id: string) => useAppStore.getState().chats[id]!
const change = (id: string, fields: Partial<Chat>) =>
  useAppStore.setState(({ chats }) => ({ chats: { ...chats, [id]: { ...chats[id]!, ...fields } } }))
const lastSegments = (id: string) => chatOf(id).messages.at(-1)!.segments
const kindsOf = (segments: readonly MessageSegment[]) => segments.map(({ kind }) => kind).join(" ")
const shown = (id: string) => lastSegments(id).flatMap((part) => (part.kind === "text" ? [part.text] : []))

async function ask(engine: "claude" | "codex" | "grok", text: string, ...answers: Events[]): Promise<string> {
  const id = act.createChat()
  act.setChatEngine(id, engine)
  await say(id, text, ...answers)
  return id
}

async function say(id: string, text: string, ...answers: Events[]): Promise<void> {
  streams.push(...answers)
  act.sendMessage(text, id)
  await vi.waitFor(() => expect(useAppStore.getState().streaming[id]).toBe(false))
  await vi.advanceTimersByTimeAsync(100)
}

test("a turn shows texts, steps and questions, and counts its cost; the next one goes on in its session", async () => {
  const id = await ask("claude", "Look around", [
    { type: "init", sessionId: "s1" },
    { type: "thinking", text: "Hm." },
    { type: "tool_begin", id: "a", name: "Task", input: { description: "Read all" } },
    { type: "tool_begin", id: "b", name: "Read", input: { file_path: "x.md" }, parentId: "a" },
    { type: "tool_end", id: "b", ok: false, result: "gone", parentId: "a" },
    { type: "tool_begin", id: "q", name: "AskUserQuestion", input: { questions: [{ question: "Which?" }] } },
    { type: "tool_end", id: "q", ok: true, result: "" },
    { type: "text", text: "Do" },
    { type: "text", text: "ne." },
    done("s1", 0.1),
  ])
  expect(kindsOf(lastSegments(id))).toBe("thinking tools question text")
  const [, tools] = lastSegments(id)
  expect(tools).toMatchObject({
    collapsed: true,
    steps: [
      { id: "0-a", owner: "0-a", label: "Sub-agent · Read all", status: "done" },
      { id: "0-a:b", status: "error", output: "gone" },
    ],
  })
  expect(requests[0]).toMatchObject({ engine: "claude", prompt: "Look around", appendixFirstTurn: true })
  expect(requests[0]).toMatchObject({ fallbackModel: "sonnet", memoryVaultIds: null })

  await say(id, "Go on", [done("s1", 0.25)])
  expect(requests[1]).toMatchObject({ prompt: "Go on", sessionId: "s1", appendixFirstTurn: undefined })
  expect(chatOf(id).claudeStats).toMatchObject({
    turns: 2,
    totalCostUsd: 0.25,
    contextTokens: 11,
    contextWindow: 200_000,
  })
  await say(id, "Count anew", [done("s1", 0.125)])
  expect(chatOf(id).claudeStats?.totalCostUsd).toBe(0.375)
})

test("a sub-agent that works on does not cut the answer", async () => {
  const id = await ask("claude", "Look around", [
    { type: "tool_begin", id: "a", name: "Agent", input: {} },
    { type: "text", text: "In one " },
    { type: "tool_begin", id: "b", name: "Read", input: {}, parentId: "a" },
    ...says("sentence."),
  ])
  expect(lastSegments(id)).toMatchObject([{ steps: [{ id: "0-a" }, { id: "0-a:b" }] }, { text: "In one sentence." }])
})

test("an agent that does not know the chat is told what was said", async () => {
  const id = act.createChat()
  act.setChatEngine(id, "grok")
  change(id, { folder: "/here" })
  await say(id, "One", says("Two", "pmr-x"))
  expect(requests[0]?.sessionId).toMatch(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/)
  change(id, { folder: "/elsewhere" })
  await say(id, "Three", says("Four"))
  expect(requests[1]?.prompt).toContain("User: One\n\nAssistant: Two\n</conversation_history>\n\nThree")
  expect(requests[1]).toMatchObject({ cwd: "/elsewhere", appendixFirstTurn: true })
  expect(shown(id)[0]).toMatch(/^↻ Working folder changed.*\n\nFour$/)

  await say(id, "/CLEAR all")
  await say(id, "Five", says("Six"))
  expect(requests.at(-1)?.prompt).toBe("Five")
})

test("a session that the agent has lost begins anew, without a word", async () => {
  const id = await ask("claude", "One", says("Two"))
  await say(id, "Three", fails("No conversation found with session ID: s1"), says("Four", "s2"))
  expect(requests[2]?.prompt).toContain("Assistant: Two")
  expect(shown(id)).toEqual(["Four"])
  expect(chatOf(id).claudeSessionId).toBe("s2")
})

test("a retry keeps what the agent had written, and begins anew when the session is lost meanwhile", async () => {
  const id = await ask("claude", "Write", [
    { type: "init", sessionId: "s1" },
    { type: "text", text: "One half." },
    { type: "error", error: "Usage limit reached" },
  ])
  expect(kindsOf(lastSegments(id))).toBe("text cli_error")
  streams.push(fails("No conversation found with session ID: s1"), says("The other.", "s2"))
  act.retryCliTurn(id, chatOf(id).messages.at(-1)!.id)
  await vi.waitFor(() => expect(useAppStore.getState().streaming[id]).toBe(false))
  expect(shown(id)).toEqual(["One half.\n\nThe other."])
  expect(requests.map(({ sessionId }) => sessionId)).toEqual([undefined, "s1", undefined])
  expect(kindsOf(lastSegments(id))).toBe("text")
})

const plans = [
  ["in a block", says(fence("pmr-plan", { title: "Move", plan_markdown: "1. Pack" }))],
  [
    "by its own tool",
    [
      { type: "tool_begin", id: "p", name: "ExitPlanMode", input: { plan: "# Move\n1. Pack" } },
      { type: "tool_end", id: "p", ok: false, result: "denied" },
      ...says("Waiting."),
    ],
  ],
] as const satisfies readonly (readonly [string, Events])[]

test.each(plans)("a plan that Claude hands over %s is carried out once it is approved", async (_way, events) => {
  const id = act.createChat()
  act.setChatEngine(id, "claude")
  change(id, { cliPlanMode: true })
  streams.push(events, says("Packed."))
  act.sendMessage("Move", id)
  const card = await vi.waitFor(() => {
    const found = lastSegments(id).find((part) => part.kind === "approval")
    expect(found).toMatchObject({ title: "Move" })
    return found as Extract<MessageSegment, { kind: "approval" }>
  })
  act.resolvePlanApproval(card.token, true)
  await vi.waitFor(() => expect(useAppStore.getState().streaming[id]).toBe(false))
  expect(requests.map(({ planMode }) => planMode ?? false)).toEqual([true, false])
  expect(requests[1]?.prompt).toContain("Carry the plan out now")
  expect(lastSegments(id).some(({ kind }) => kind === "tools")).toBe(false)
})

const failures = [
  ["The 'opus' model is not supported", "Two", "retry on the default model"],
  ["401 Unauthorized", "Two", "sign in, then try again"],
  ["Please upgrade to the latest version", "Two", "update, then try again"],
  ['429 {"error":{"message":"Rate limit reached"}}', "Rate limit reached", "wait for the user"],
] as const

test.each(failures)("after %j the turn ends with %j: %s", async (error, end) => {
  const id = act.createChat()
  act.setChatEngine(id, "claude")
  act.setChatClaudeModel(id, "opus")
  await say(id, "One", fails(error), says("Two"))
  await vi.advanceTimersByTimeAsync(1000)
  const [part] = lastSegments(id)
  expect(part?.kind === "cli_error" ? part.message : shown(id)[0]).toBe(end)
  const action = { 401: "login", Ple: "update" }[error.slice(0, 3)]
  expect(setupEvents).toEqual(action ? [{ type: "log", text: action }] : [])
  expect(chatOf(id).claudeModel).toBe(error.includes("opus") ? undefined : "opus")
})

test("what the agent asks for in a block is done, and it is told the outcome", async () => {
  const workflow = { id: "w1", name: "Digest", steps: [{}] } as unknown as Workflow
  useAppStore.setState({ workflows: [workflow] })
  const id = act.createChat()
  act.setChatEngine(id, "codex")
  act.setChatDeepDive(id, "high")
  await say(
    id,
    "Go",
    says(`Wait.${fence("pmr-run-workflow", { workflow: "Unknown" })}`),
    says(fence("pmr-deep-dive-ingest", { path: "papers" })),
    says("```pmr-plan\n{broken\n```"),
    says(`Done.${fence("pmr-task", { title: "Later", prompt: "Do it." })}`),
  )
  expect(requests[0]?.prompt).toContain("HIGH mode")
  expect(requests[1]?.prompt).toContain('No saved workflow matches "Unknown". Saved: Digest')
  expect(requests[2]?.prompt).toContain("- convert_document")
  expect(requests[3]?.prompt).toMatch(/^<plan_protocol_error>/)
  expect(kindsOf(lastSegments(id))).toBe("text tools text tasks")
  expect(chatOf(id).deepDive).toBeUndefined()

  await say(id, "Again", ...Array.from({ length: 4 }, () => says(fence("pmr-run-workflow", { workflow: "No" }))))
  expect(requests).toHaveLength(8)
  expect(shown(id)).toHaveLength(1)
})

test("a block converts nothing outside the working folder", async () => {
  const id = await ask("claude", "Hi", says("Hello."))
  useAppStore.setState(({ chats }) => ({
    chats: { ...chats, [id]: { ...chatOf(id), deepDive: "high", folder: "/shop" } },
  }))
  await say(id, "Go", says(fence("pmr-deep-dive-ingest", { path: "/home/papers" })), says("Done."))
  expect(requests.at(-1)?.prompt).toContain("/home/papers is outside the working folder.")
})

test.each([
  ["e-bikes", "e-bikes"],
  [{ about: "e-bikes" }, '{"about":"e-bikes"}'],
])("a saved workflow is run through its fence with %j, and the engine is handed the result", async (input, output) => {
  // A team without helpers passes its input on, so no model is asked.
  const steps = [{ id: "s", type: "subagent", title: "Pass on", outputFile: "out.md" }] as const
  useAppStore.setState({ workflows: [{ id: "w", name: "Digest", steps }] })
  const id = act.createChat()
  act.setChatEngine(id, "claude")
  change(id, { folder: "/work" })
  await say(id, "Go", says(fence("pmr-run-workflow", { workflow: "dig", input })), says("Done."))
  expect(requests[1]?.prompt).toContain(`<workflow_result workflow="Digest" ok="true" file="out.md">\n${output}\n`)
})

const commands = [
  ["/context now", "stats"],
  ["/model", "Use the model dropdown under the message bar instead."],
  ["/goal", /^`\/goal` needs Claude's interactive terminal and isn't available here\. \(.+\.\)$/],
  ["/init", "sent"],
] as const

test.each(commands)("%s is answered with %s", async (command, answer) => {
  const id = await ask("claude", command, says("sent"))
  expect(requests.map(({ prompt }) => prompt)).toEqual(answer === "sent" ? [command] : [])
  const [part] = lastSegments(id)
  if (answer === "stats") expect(part).toMatchObject({ kind: "stats", title: "Context", note: /send a message/ })
  else expect(shown(id)[0]).toEqual(typeof answer === "string" ? answer : expect.stringMatching(answer))
})

test("a stopped turn asks nothing more", async () => {
  const id = act.createChat()
  act.setChatEngine(id, "codex")
  streams.push([{ type: "text", text: "I begin" }])
  act.sendMessage("Go", id)
  await vi.advanceTimersByTimeAsync(100)
  act.stopStreaming(id)
  await vi.advanceTimersByTimeAsync(100)
  expect(shown(id)).toEqual(["I begin"])
  expect(requests).toHaveLength(1)
})
