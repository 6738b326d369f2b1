import { once } from "node:events"
import { mkdirSync, readFileSync } from "node:fs"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { afterEach, assert, test, vi } from "vitest"
import type { SetupEvent } from "../../../common/records/terminals.ts"
import { FakeAgents } from "../../../test/fakeAgents.ts"
import { createFakeHost } from "../../../test/fakeHost.ts"
import { httpFetch } from "../../http.ts"
import type { Shell } from "../../shell/shell.ts"
import { loadPty } from "../../shell/system/pty.ts"
import { CliSetup } from "./cliSetup.ts"
import { checkCli } from "./toolStatus.ts"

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
  const served = { answer: (response: ServerResponse): unknown => response.end(INSTALLER) }
  const server = createServer((_request, response) => served.answer(response)).listen(0, "127.0.0.1")
  const listening = once(server, "listening")
  const fetch: typeof httpFetch = async (_address, options) => {
    await listening
    return httpFetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, options)
  }
  const setups = new CliSetup(fake.host, fetch)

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
  const end = () => {
    server.close().closeAllConnections()
    fake[Symbol.dispose]()
  }
  return { fake, home, served, setups, run, [Symbol.dispose]: end }
}

for (const [where, members] of [
  ["in a hidden terminal", { pty: loadPty() }],
  ["without a terminal", { pty: null }],
] as const) {
  test(`one click installs an agent and signs in to it ${where}`, async () => {
    using started = start(members)
    const { setups, home, fake } = started
    const events = await started.run("codex", "connect", ({ type }) => {
      if (type === "auth_code_required") assert.isTrue(setups.sendSetupInput("codex", " 1234 "))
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
    assert.deepInclude(await checkCli(fake.host, "codex"), {
      installed: true,
      version: "2.0",
      signedIn: true,
      binPath,
    })
    assert.deepEqual(JSON.parse(readFileSync(fake.host.dataFile("cli-paths.json"), "utf8")), { codex: binPath })
    assert.isFalse(setups.sendSetupInput("codex", "late"))
    assert.deepEqual(await started.run("codex", "connect"), [
      { type: "status", step: "login", state: "done", label: "Already signed in to ChatGPT" },
      { type: "done", signedIn: true },
    ])
  })
}

const spoiled: readonly (readonly [string, (response: ServerResponse) => unknown])[] = [
  ["is cut", (response) => response.write(INSTALLER, () => response.destroy())],
  ["is a part", (response) => response.writeHead(206).end(INSTALLER)],
  ["is led to plain http", (response) => response.writeHead(302, { location: "http://127.0.0.1:9/" }).end()],
]

for (const [name, answer] of spoiled) {
  test(`an installer whose download ${name} is not run`, async () => {
    using started = start()
    started.served.answer = answer
    assert.match(JSON.stringify((await started.run("codex", "install")).at(-1)), /The installer could not be fetched/)
    assert.isFalse((await checkCli(started.fake.host, "codex")).installed)
  })
}

const updates = [
  ["finds nothing newer", "", "Claude Code updated · 1"],
  ["fails", "process.exit(1)", "Claude Code update didn’t complete"],
  ["stumbles when it is done", "fs.writeFileSync(mark, ''); process.exit(1)", "Claude Code updated · 2"],
] as const

for (const [name, update, label] of updates) {
  test(`an update that ${name} ends in "${label}"`, async () => {
    using started = start()
    new FakeAgents(started.home, []).install(
      "claude",
      `const fs = require("fs"), mark = __filename + ".new"
       if (process.argv[2] === "update") { ${update} } else console.log(fs.existsSync(mark) ? "2" : "1")`,
    )
    assert.deepInclude((await started.run("claude", "update")).at(-2), { label })
  })
}

test("what cannot be set up says why", async () => {
  using started = start()
  const errorOf = async (tool: string, action = "install") =>
    ((await started.run(tool, action)).at(-1) as { error: string }).error
  assert.match(await errorOf("gam"), /by hand/)
  assert.equal(await errorOf("constructor"), 'Unknown assistant "constructor".')
  assert.equal(await errorOf("codex", "remove"), 'Unknown setup action "remove"')
  assert.isFalse((await checkCli(started.fake.host, "constructor")).supported)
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
