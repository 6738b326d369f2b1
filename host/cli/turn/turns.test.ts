import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, assert, test, vi } from "vitest"
import type { CliEngineEvent, CliTurnRequest } from "../../../common/records/terminals.ts"
import { type AgentPart, FakeAgents } from "../../../test/fakeAgents.ts"
import { createFakeHost } from "../../../test/fakeHost.ts"
import { register } from "../index.ts"

// Switched off in this build.
vi.hoisted(() => Object.assign(globalThis, { __pmrFeatures: { cliEngines: ["claude", "codex", "grok"] } }))

afterEach(() => vi.unstubAllEnvs())

function start() {
  const fake = createFakeHost({}, ["--pmr-harness"])
  const home = fake.host.shell.paths.home()
  for (const folder of [home, fake.host.shell.paths.temp()]) mkdirSync(folder, { recursive: true })
  const agents = new FakeAgents(home)
  register(fake.host)
  const run = (engine: string, request: Partial<CliTurnRequest> = {}) =>
    fake.stream("cliStream", { engine, payload: { prompt: "Do it.", appendix: false, ...request } })
  return { fake, home, agents, run, [Symbol.dispose]: () => fake[Symbol.dispose]() }
}

type Case = readonly [engine: string, says: AgentPart["says"], events: readonly Partial<CliEngineEvent>[]]

const turns: readonly Case[] = [
  [
    "claude",
    [
      { type: "system", subtype: "init", session_id: "s1", model: "opus" },
      "a line that is no JSON",
      { type: "stream_event", event: { delta: { type: "thinking_delta", thinking: "Hm." } } },
      { type: "stream_event", event: { delta: { type: "text_delta", text: "Grüße " } } },
      { type: "stream_event", event: { delta: { type: "text_delta", text: "an alle." } } },
      { type: "stream_event", parent_tool_use_id: "a", event: { delta: { type: "text_delta", text: "of a helper" } } },
      {
        type: "assistant",
        message: {
          usage: { input_tokens: 10, cache_read_input_tokens: 5, cache_creation_input_tokens: 1 },
          content: [
            { type: "text", text: "Grüße an alle." },
            { type: "tool_use", id: "a", name: "Task", input: { description: "look" } },
          ],
        },
      },
      {
        type: "assistant",
        parent_tool_use_id: "a",
        message: { usage: { input_tokens: 999 }, content: [{ type: "tool_use", id: "b", name: "Bash", input: {} }] },
      },
      {
        type: "user",
        parent_tool_use_id: "a",
        message: {
          content: [{ type: "tool_result", tool_use_id: "b", is_error: true, content: [{ type: "text", text: "no" }] }],
        },
      },
      {
        type: "result",
        subtype: "success",
        result: "Grüße an alle.",
        session_id: "s2",
        total_cost_usd: 0.25,
        num_turns: 2,
        duration_ms: 1200,
        usage: { input_tokens: 40, output_tokens: 7 },
        modelUsage: { opus: { contextWindow: 200_000 }, haiku: { contextWindow: 100_000 } },
      },
    ],
    [
      { type: "init", sessionId: "s1", model: "opus" },
      { type: "thinking", text: "Hm." },
      { type: "text", text: "Grüße an alle." },
      { type: "tool_begin", id: "a", name: "Task", input: { description: "look" } },
      { type: "tool_begin", id: "b", name: "Bash", input: {}, parentId: "a" },
      { type: "tool_end", id: "b", ok: false, result: "no", parentId: "a" },
      {
        type: "done",
        result: "Grüße an alle.",
        sessionId: "s2",
        usage: { input: 40, output: 7, cacheRead: 0, cacheCreate: 0 },
        contextTokens: 16,
        contextWindow: 200_000,
        costUsd: 0.25,
        numTurns: 2,
        durationMs: 1200,
      },
    ],
  ],
  [
    "codex",
    [
      { type: "thread.started", thread_id: "t1" },
      { type: "item.completed", item: { id: 1, type: "reasoning", text: "Hm." } },
      { type: "item.started", item: { id: 2, type: "command_execution", command: "ls" } },
      { type: "item.completed", item: { id: 2, type: "command_execution", aggregated_output: "a", exit_code: 1 } },
      { type: "item.started", item: { id: 3, item_type: "mcp_tool_call", tool: "search", arguments: { q: 1 } } },
      { type: "item.completed", item: { id: 3, item_type: "mcp_tool_call", result: { hits: 2 } } },
      {
        type: "item.completed",
        item: { id: 4, type: "file_change", changes: [{ path: "a" }, { kind: "add", path: "b" }] },
      },
      { type: "error", message: "Reconnecting" },
      { type: "item.completed", item: { id: 5, type: "agent_message", text: "Done." } },
      { type: "turn.completed", usage: { input_tokens: 9, cached_input_tokens: 3, output_tokens: 2 } },
    ],
    [
      { type: "init", sessionId: "t1" },
      { type: "thinking", text: "Hm." },
      { type: "tool_begin", id: "2", name: "shell", input: { command: "ls" } },
      { type: "tool_end", id: "2", ok: false, result: "a" },
      { type: "tool_begin", id: "3", name: "mcp.search", input: { q: 1 } },
      { type: "tool_end", id: "3", ok: true, result: '{"hits":2}' },
      { type: "tool_begin", id: "4", name: "edit", input: { path: "update a, add b" } },
      { type: "tool_end", id: "4", ok: true, result: "update a, add b" },
      { type: "text", text: "Done." },
      {
        type: "done",
        result: "",
        sessionId: "t1",
        usage: { input: 6, output: 2, cacheRead: 3, cacheCreate: 0 },
        contextTokens: 9,
        contextWindow: 0,
      },
    ],
  ],
  [
    "grok",
    [
      { type: "session.start" },
      { type: "model.thinking", content: "Hm." },
      { type: "tool.call", tool: "grep", args: { q: "a" } },
      { type: "tool.call", name: "list" },
      { type: "tool.result", output: ["x"] },
      { type: "tool.result", result: "y", error: "no" },
      { type: "tool.result", result: "of nothing" },
      { type: "model.message", text: "Done." },
      { type: "session.end", usage: { prompt_tokens: 4, completion_tokens: 1 } },
    ],
    [
      { type: "init", sessionId: "mine" },
      { type: "thinking", text: "Hm." },
      { type: "tool_begin", id: "grok_t0", name: "grep", input: { q: "a" } },
      { type: "tool_begin", id: "grok_t1", name: "list", input: {} },
      { type: "tool_end", id: "grok_t0", ok: true, result: '["x"]' },
      { type: "tool_end", id: "grok_t1", ok: false, result: "y" },
      { type: "text", text: "Done." },
      {
        type: "done",
        result: "",
        sessionId: "mine",
        usage: { input: 4, output: 1, cacheRead: 0, cacheCreate: 0 },
        contextTokens: 4,
        contextWindow: 0,
      },
    ],
  ],
]

/** Words that arrive apart may reach the page apart. */
function joined(events: readonly CliEngineEvent[]): readonly CliEngineEvent[] {
  return events.reduce<CliEngineEvent[]>((all, event) => {
    const last = all.at(-1)
    if (event.type === "text" && last?.type === "text") all[all.length - 1] = { ...last, text: last.text + event.text }
    else all.push(event)
    return all
  }, [])
}

for (const [engine, says = [], events] of turns) {
  test(`a turn of ${engine} arrives with its texts, steps and costs`, async () => {
    using started = start()
    started.agents.play({ says })
    const request = engine === "grok" ? { sessionId: "mine" } : {}
    assert.deepEqual(joined(await started.run(engine, request).events), events)
  })
}

test("an agent is started with what the chat has chosen, on the user's own subscription", async () => {
  vi.stubEnv("ANTHROPIC_API_KEY", "a key")
  using started = start()
  const { agents, run, home } = started
  agents.play({ says: [{ type: "result" }, { type: "turn.completed" }, { type: "session.end" }] })
  const chosen = { sessionId: "s", model: "m", effort: "high", addDirs: ["/a", ""], cwd: join(home, ".local") }
  await run("claude", { ...chosen, forkSession: true, planMode: true, persona: " A poet ", fallbackModel: "f" }).events
  await run("codex", chosen).events
  await run("grok", { ...chosen, prompt: '- Say "hi" & $HOME\n`now`' }).events

  const [claude, codex, grok] = agents.calls()
  assert.equal(
    claude!.args.filter((arg) => !arg.includes(",")).join(" "),
    "-p --output-format stream-json --verbose --include-partial-messages --permission-mode plan --allowedTools --resume s --fork-session --model m --effort high --append-system-prompt A poet --add-dir /a --fallback-model f",
  )
  assert.deepInclude(claude, { input: "Do it.", cwd: chosen.cwd })
  assert.notProperty(claude!.env, "ANTHROPIC_API_KEY")
  assert.equal(
    codex!.args.join(" "),
    'exec resume s --json -c sandbox_mode="danger-full-access" -c web_search="live" --skip-git-repo-check -m m -c model_reasoning_effort="high" -',
  )
  assert.match(codex!.input, /^Additional working directories .*\n- \/a\n\nDo it\.$/)
  assert.equal(
    grok!.args.slice(2).join(" "),
    "--output-format streaming-json --always-approve --no-auto-update -r s -m m --reasoning-effort high",
  )
  assert.equal(grok!.input, '- Say "hi" & $HOME\n`now`')
})

test("an agent is told of the application: Claude by a file at every turn, the others once", async () => {
  using started = start()
  const { agents, run, fake } = started
  agents.play({ says: [{ type: "result" }, { type: "turn.completed" }] })
  const request = { appendix: true, appendixExtra: " The user is Ada. ", sessionId: "s" }
  await run("claude", request).events
  await run("codex", request).events
  await run("codex", { ...request, appendixFirstTurn: true }).events
  const [claude, later, first] = agents.calls()
  const { args } = claude!
  const file = args[args.indexOf("--append-system-prompt-file") + 1]!
  const text = readFileSync(file, "utf8")
  assert.match(text, /^# Pelmora environment\n/)
  assert.match(text, /never bulk-delete\.\n\nThe user is Ada\.$/)
  assert.include(text, "- Memory: off for this chat.")
  assert.equal(later!.input, "Do it.")
  assert.equal(first!.input, `${text}\n\n---\n\nDo it.`)

  writeFileSync(fake.host.dataFile("cli-appendix.md"), "Mine.\n")
  await run("codex", { appendix: true }).events
  assert.equal(agents.calls().at(-1)!.input, "Mine.\n\n\n---\n\nDo it.")
})

const failures: readonly (readonly [string, string, AgentPart, RegExp])[] = [
  ["reports a failure", "claude", { says: [{ type: "result", subtype: "error_max_turns" }] }, /^error_max_turns$/],
  [
    "tells of its failure twice",
    "claude",
    {
      says: [
        { type: "assistant", message: { content: [{ type: "text", text: "No." }] }, is_api_error_message: true },
        { type: "result", subtype: "success", is_error: true, result: "No." },
      ],
    },
    /^No\.$/,
  ],
  ["knows no such model", "grok", { says: [{ type: "error", message: "No." }], code: 1 }, /^No\.$/],
  ["reports a refusal", "codex", { says: [{ type: "error", status: 401, message: "No." }], code: 1 }, /^No\.$/],
  [
    "dies with a reason",
    "claude",
    { errors: "Invalid API key", code: 1 },
    /^Claude exited \(code 1\) without a result\. Sign in to Claude first: .*\nInvalid API key$/,
  ],
  [
    "gives up after notices",
    "codex",
    { says: [{ type: "error", message: "Reconnecting 5/5" }] },
    /^Codex exited \(code 0\) without a result\.\n\nReconnecting 5\/5$/,
  ],
]

for (const [name, engine, part, expected] of failures) {
  test(`an agent that ${name} ends the turn with it`, async () => {
    using started = start()
    started.agents.play(part)
    const events = await started.run(engine).events
    assert.lengthOf(events, 1)
    assert.match((events[0] as { error: string }).error, expected)
  })
}

test("what cannot start says why", async () => {
  using started = start()
  const errorOf = async (engine: string, request = {}) => {
    const [event] = await started.run(engine, request).events
    return (event as { error: string }).error
  }
  assert.equal(await errorOf("toString"), 'Unknown engine "toString"')
  assert.match(await errorOf("codex", { cwd: "/nowhere" }), /folder \/nowhere does not exist/)
  assert.match(await errorOf("claude", { persona: "long ".repeat(1_000_000) }), /^Could not start Claude: /)
  assert.deepEqual(await started.fake.request("cliCheck", "codex"), { ok: true, version: "codex 1.2.3" })
  assert.deepEqual(await started.fake.request("cliCheck", "nope"), { ok: false, error: 'Unknown engine "nope"' })
  assert.isEmpty(started.agents.calls())
})

for (const after of ["hang", "flood"] as const) {
  test(`a ${after}ing agent ends when the user stops it, and holds up nothing`, async () => {
    using started = start()
    started.agents.play({ says: [{ type: "thread.started", thread_id: "t" }], after })
    const { events, cancel } = started.run("codex")
    await vi.waitFor(() => assert.lengthOf(started.agents.calls(), 1), 5000)
    const asked = performance.now()
    await new Promise((resolve) => setTimeout(resolve, 300))
    assert.isBelow(performance.now() - asked, 2000)
    cancel()
    assert.match(JSON.stringify((await events).at(-1)), /exited \(code null\)/)
  })
}
