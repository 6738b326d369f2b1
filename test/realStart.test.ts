// The application as `npm start` starts it, with nothing replaced, and the ways in which it ends.
import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, expect, onTestFinished, test, vi } from "vitest"
import { store } from "./app.ts"
import { makeFolders, type RunFolders, root, runEnvironment } from "./driver/folders.ts"
import { isRunning } from "./isRunning.ts"

const patience = { timeout: 120_000, interval: 50 }
const throwAtSignal = 'data:text/javascript,process.on("SIGUSR2", () => { throw new Error("Nobody expected this") })'

function start(folders: RunFolders, { before = [] as string[], env = {} } = {}) {
  const command = [...before, process.execPath, "--import", throwAtSignal, "tools/start.cjs", "--pmr-harness=0"]
  const child = spawn(command[0]!, command.slice(1), {
    cwd: root,
    env: { ...runEnvironment(folders), DBUS_SESSION_BUS_ADDRESS: "disabled:", ...env },
  })
  let output = ""
  for (const stream of [child.stdout, child.stderr]) {
    stream.on("data", (text) => {
      output += text
    })
  }
  const ended = once(child, "exit").then(([code]) => code as number | null)
  onTestFinished(async () => {
    // A quit waits for the browser. After a kill that goes on writing for a moment, so each try reads the folder anew.
    child.kill("SIGTERM")
    await ended
    await rm(folders.all, { recursive: true, force: true, maxRetries: 30, retryDelay: 100 })
  })
  async function page<T>(code: string): Promise<T> {
    const { port, token } = JSON.parse(readFileSync(join(folders.userData, "harness.json"), "utf8"))
    const request = { method: "POST", headers: { Authorization: `Bearer ${token}` }, body: JSON.stringify({ code }) }
    const answer = await (await fetch(`http://127.0.0.1:${port}/eval`, request)).json()
    const { ok, error, result } = answer as { ok: boolean; error?: string; result: T }
    assert.isTrue(ok, error)
    return result
  }
  return {
    child,
    ended,
    page,
    output: () => output,
    loaded: () => vi.waitFor(async () => assert.notEqual(await page(`${store}.auth.status`), "unknown"), patience),
    async shell(command: string, background = false): Promise<string> {
      const call = JSON.stringify(["run_shell", { command, background }, folders.work])
      return (await page<{ result: string }>(`pmr.invokeTool(...${call})`)).result
    },
  }
}

const signUp = `pmr.api("signup", "ada@example.org", "correct horse 1")`

test("other users neither read the data nor get a token of the server", async () => {
  const folders = makeFolders({})
  mkdirSync(folders.userData, { recursive: true })
  chmodSync(folders.userData, 0o755)
  const app = start(folders)
  await app.loaded()
  assert.equal(statSync(folders.userData).mode & 0o777, 0o700)
  assert.deepInclude(await app.page<object>(signUp), { ok: true })

  const { port } = JSON.parse(readFileSync(join(folders.userData, "server/server.json"), "utf8"))
  const post = async (path: string, body: string, type = "application/json") =>
    (await fetch(`http://127.0.0.1:${port}${path}`, { method: "POST", headers: { "Content-Type": type }, body })).status
  const person = JSON.stringify({ email: "ada@example.org", password: "correct horse 1" })
  for (const entrance of ["guest", "signup", "login", "refresh"]) {
    assert.equal(await post(`/v1/auth/${entrance}`, person), 403, entrance)
  }
  assert.equal(await post("/v1/auth/logout", "text", "text/plain"), 415)
  assert.equal(await post("/v1/auth/logout", JSON.stringify({ refresh_token: "x".repeat(70_000) })), 413)
})

const endings = [
  ["a quit", "SIGTERM", 0],
  ["an error that nobody catches", "SIGUSR2", 1],
  ["a kill", "SIGKILL", null],
] as const

for (const [name, signal, code] of endings) {
  test(`${name} leaves no command and no terminal behind`, async () => {
    const folders = makeFolders({})
    const app = start(folders, { env: { SHELL: "/bin/sh" } })
    await app.loaded()
    await app.page(`pmr.terminal.create("t", { initialCommand: "echo pid=$$" })`)
    const readTerminal = () => app.page<string>(`pmr.terminal.readBuffer("t")`)
    const terminal = await vi.waitFor(async () => Number(/pid=(\d+)/.exec(await readTerminal())![1]), patience)
    assert.notInclude(await app.shell("ls -l /proc/self/fd/"), "ptmx", "a command could type into the terminal")
    // It ignores the request to end, and lies in a group of its own.
    const stubborn = `timeout 120 sh -c 'trap "" TERM; echo $$ > pid; exec sleep 120'`
    await app.shell(stubborn, true)
    const command = Number(readFileSync(join(folders.work, "pid"), "utf8"))
    assert.isTrue(isRunning(command))
    await app.page(`${store}.createChat(undefined, { title: "Just now" })`)

    app.child.kill(signal)
    assert.equal(await app.ended, code)
    await expect.poll(() => [command, terminal].filter(isRunning), patience).toEqual([])
    if (signal !== "SIGKILL") assert.include(readFileSync(join(folders.userData, "appstate.json"), "utf8"), "Just now")
    if (signal === "SIGUSR2") assert.include(app.output(), "Nobody expected this")
  })
}

test("`killall node`, by which people end what they develop, reaches nothing of the application", async () => {
  const app = start(makeFolders({}))
  await app.loaded()
  await app.page(signUp)
  await app.page(`pmr.terminal.create("t", { initialCommand: "echo $((6*7))" })`)
  await vi.waitFor(async () => assert.include(await app.page(`pmr.terminal.readBuffer("t")`), "42"), patience)
  const lines = spawnSync("ps", ["-A", "-o", "pid=,ppid=,comm="]).stdout.toString().trim().split("\n")
  const table = lines.map((line) => line.trim().split(/ +/))
  const namesFrom = (id: string): string[] =>
    table.flatMap(([pid, parent, name]) => [...(pid === id ? [name!] : []), ...(parent === id ? namesFrom(pid!) : [])])
  const names = namesFrom(String(app.child.pid))
  assert.includeMembers(names, ["pelmora", "pelmora-server"])
  assert.notInclude(names, "node")
})

test("a browser that is killed ends the application with a sentence", async () => {
  const app = start(makeFolders({}))
  await app.loaded()
  const { pid } = app.child
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").trim().split(" ")
  const browser = children.find((child) => readFileSync(`/proc/${child}/cmdline`, "utf8").includes("--user-data-dir"))
  process.kill(Number(browser), "SIGKILL")
  assert.equal(await app.ended, 1)
  assert.include(app.output(), "The browser that draws the window has ended unexpectedly.")
})

test("a server that cannot start says why", async () => {
  const folders = makeFolders({})
  mkdirSync(folders.userData, { recursive: true })
  writeFileSync(join(folders.userData, "server"), "in the way")
  const app = start(folders)
  await app.loaded()
  const { error } = await app.page<{ error: string }>(signUp)
  assert.match(error, /^The account server on this computer could not start: EEXIST/)
  assert.include(app.output(), "EEXIST")
})

test("what npm adds to the environment reaches nothing that the user starts, and what they had set does", () => {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  onTestFinished(() => rm(folder, { recursive: true }))
  const script = `require(${JSON.stringify(join(root, "tools/userEnvironment.cjs"))}); console.log(JSON.stringify(process.env))`
  writeFileSync(join(folder, "start.cjs"), script)
  writeFileSync(join(folder, "package.json"), JSON.stringify({ scripts: { start: "node start.cjs" } }))
  writeFileSync(join(folder, ".npmrc"), "save-exact=true")
  const env = { HOME: folder, PATH: process.env.PATH, NODE: "mine", npm_config_color: "always", NPM_TOKEN: "a" }
  const { stdout } = spawnSync("npm", ["start", "--silent"], { cwd: folder, env, encoding: "utf8" })
  assert.deepEqual(JSON.parse(stdout), env)
})

const disks = [
  ["full", "size=64k", "The disk is full."],
  ["read-only", "ro", "This computer does not allow writing into the application's folder."],
] as const
const mayMount = spawnSync("unshare", ["-rm", "true"]).status === 0 || Boolean(process.env.CI)

for (const [name, options, sentence] of disks) {
  test.runIf(mayMount)(`a start on a ${name} disk says so at once`, async () => {
    const folders = makeFolders({})
    mkdirSync(join(folders.all, "config"))
    const mount = `mount -t tmpfs -o ${options} none "$XDG_CONFIG_HOME" && exec "$@"`
    const app = start(folders, { before: ["unshare", "-rm", "sh", "-c", mount, "sh"] })
    assert.equal(await app.ended, 1)
    await expect.poll(app.output).toContain(sentence)
  })
}
