import { createHash } from "node:crypto"
import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, assert, test, vi } from "vitest"
import type { SetupEvent } from "../../../common/records/terminals.ts"
import { FakeAgents } from "../../../test/fakeAgents.ts"
import { createFakeHost } from "../../../test/fakeHost.ts"
import type { httpFetch } from "../../http.ts"
import type { Shell } from "../../shell/shell.ts"
import { loadPty } from "../../shell/system/pty.ts"
import { ToolSetups } from "./setups.ts"
import { checkTool } from "./toolStatus.ts"

afterEach(() => vi.unstubAllEnvs())

/** Signs in with a code and, like some agents, then goes on running. */
const AGENT = `#!/bin/sh
[ "$1" = --version ] && { printf '\\033[1m2.0\\033[0m\\n'; exit; }
printf 'Go to https://auth.openai.com/oauth?cli'
sleep 0.1
echo 'ent=1 to sign in'
printf 'Paste the code here: '
read code
mkdir -p "$HOME/.codex" && printf '{"code":"%s"}' "$code" > "$HOME/.codex/auth.json"
sleep 60
`
const INSTALLER = `echo "Copying…"
mkdir -p "$HOME/.local/bin"
cat > "$HOME/.local/bin/codex" <<'END'
${AGENT}END
chmod +x "$HOME/.local/bin/codex"
`

function start(members: Partial<Shell> = {}) {
  const fake = createFakeHost(members, ["--pmr-harness"])
  const home = fake.host.shell.paths.home()
  for (const folder of [home, fake.userData, fake.host.shell.paths.temp()]) mkdirSync(folder, { recursive: true })
  vi.stubEnv("HOME", home)
  vi.stubEnv("SHELL", "/bin/bash")
  const sha256 = createHash("sha256").update(INSTALLER).digest("hex")
  writeFileSync(fake.host.dataFile("cli-installers.json"), JSON.stringify({ codex: { sha256 }, grok: { sha256 } }))
  const served = { script: INSTALLER }
  const fetch = (async () => new Response(served.script)) as unknown as typeof httpFetch
  const setups = new ToolSetups(fake.host, fetch)

  async function run(
    tool: string,
    action: string,
    onEvent: (event: SetupEvent) => void = () => {},
    signal?: AbortSignal,
  ) {
    const events: SetupEvent[] = []
    const send = (event: SetupEvent) => {
      events.push(event)
      onEvent(event)
    }
    await setups.run(tool, action, send, signal ?? new AbortController().signal)
    return events.filter(({ type }) => type !== "log")
  }
  return { fake, home, served, setups, run, [Symbol.dispose]: () => fake[Symbol.dispose]() }
}

for (const [where, members] of [
  ["in a hidden terminal", { pty: loadPty() }],
  ["without a terminal", { pty: null }],
] as const) {
  test(`one click installs an agent and signs in to it ${where}`, async () => {
    using started = start(members)
    const { setups, home, fake } = started
    const events = await started.run("codex", "connect", ({ type }) => {
      if (type === "auth_code_required") assert.isTrue(setups.sendCode("codex", " 1234 "))
    })
    assert.deepEqual(
      events.map((event) => ("label" in event ? event.label : "url" in event ? event.url : event)),
      [
        "Installing ChatGPT…",
        "ChatGPT installed",
        "Opening ChatGPT sign-in…",
        "https://auth.openai.com/oauth?client=1",
        "Waiting for you to finish signing in…",
        { type: "auth_code_required" },
        "Enter the code from your browser to finish signing in…",
        "Signed in to ChatGPT",
        { type: "done", signedIn: true },
      ],
    )
    assert.equal(readFileSync(join(home, ".codex/auth.json"), "utf8"), '{"code":"1234"}')
    const binPath = join(home, ".local/bin/codex")
    assert.deepInclude(await checkTool(fake.host, "codex"), {
      installed: true,
      version: "2.0",
      signedIn: true,
      binPath,
    })
    assert.deepEqual(JSON.parse(readFileSync(fake.host.dataFile("cli-paths.json"), "utf8")), { codex: binPath })
    assert.isFalse(setups.sendCode("codex", "late"))
    assert.deepEqual(await started.run("codex", "connect"), [
      { type: "status", step: "login", state: "done", label: "Already signed in to ChatGPT" },
      { type: "done", signedIn: true },
    ])
  })
}

test("an installer that nobody has checked is not run", async () => {
  using started = start()
  started.served.script += "touch ~/bad\n"
  const errorOf = async (tool: string, action = "install") =>
    ((await started.run(tool, action)).at(-1) as { error: string }).error
  assert.match(await errorOf("codex"), /not the one that was checked, so it was not run/)
  assert.match(await errorOf("claude"), /has not been checked yet/)
  assert.match(await errorOf("gam"), /by hand/)
  assert.equal(await errorOf("nobody"), 'Unknown assistant "nobody".')
  assert.equal(await errorOf("codex", "remove"), 'Unknown setup action "remove"')
  assert.isFalse((await checkTool(started.fake.host, "codex")).installed)
})

test("a tool has one run at a time, and a cancelled one makes room at once", async () => {
  using started = start()
  const agents = new FakeAgents(started.home, [])
  agents.install("claude", "if (process.argv[2] === '--version') console.log('1'); else setInterval(() => {}, 1000)")
  const cancel = new AbortController()
  const first = started.run("claude", "login", () => {}, cancel.signal)
  assert.deepEqual(await started.run("claude", "update"), [{ type: "error", error: "Already working on Claude Code…" }])
  cancel.abort()
  assert.deepEqual(
    (await first).map(({ type }) => type),
    ["status"],
  )
  const again = new AbortController()
  const [row] = await started.run("claude", "login", () => again.abort(), again.signal)
  assert.deepInclude(row, { label: "Opening Claude Code sign-in…" })
})
