import { once } from "node:events"
import { mkdtempSync, readFileSync, rmdirSync } from "node:fs"
import type { Socket } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { assert, expect, onTestFinished, test, vi } from "vitest"
import { startProgram, startProgramsElsewhere } from "./startProgram.ts"

vi.mock("node:fs/promises", async (original) => {
  const files = await original<typeof import("node:fs/promises")>()
  const statfs = (path: string) => (path.startsWith("/silent") ? new Promise(() => {}) : files.statfs(path))
  return { ...files, statfs }
})

const LONG = "x".repeat(3_000_000)

/** What can be told of a program from outside. */
async function tryOut(script: string, input = "", options = {}) {
  const child = await startProgram("/bin/sh", ["-c", script], { stdio: ["pipe", "pipe", "pipe", "pipe"], ...options })
  child.stdin?.on("error", () => {}).end(input)
  const closed = once(child, "close")
  const texts = await Promise.all([child.stdout, child.stderr, child.stdio[3] as Socket].map((stream) => text(stream!)))
  return [...(await closed), ...texts]
}

async function tryAll() {
  const absent = await startProgram("no-such-program", []).catch((error) => error)
  return {
    absent: [absent.code, absent.message],
    channels: await tryOut("cat; echo wrong >&2; echo more >&3; exit 3", LONG),
    killed: await tryOut("kill -9 $$"),
    place: await tryOut('pwd; echo "$WORD"', "", { cwd: "/usr", env: { WORD: "öl" } }),
    // Twenty at once, which end before anybody has looked at them.
    quick: await Promise.all(Array.from({ length: 20 }, (_, number) => tryOut(`echo ${number}`))),
  }
}

test.runIf(process.platform !== "win32")("a program runs alike, whoever has started it", async () => {
  const own = await tryAll()
  assert.deepEqual(own.channels, [3, null, LONG, "wrong\n", "more\n"])
  startProgramsElsewhere()
  assert.deepEqual(await tryAll(), own)

  const sleeper = await startProgram("sleep", ["60"], { stdio: "ignore" })
  const ended = once(sleeper, "exit")
  assert.isTrue(sleeper.kill())
  assert.deepEqual(await ended, [null, "SIGTERM"])
  assert.isFalse(sleeper.kill())
})

test.runIf(process.platform === "linux")("programs are started by a process that may end, and comes back", async () => {
  startProgramsElsewhere()
  const sleeper = await startProgram("sleep", ["2"], { stdio: "ignore" })
  const starter = Number(/^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${sleeper.pid}/status`, "utf8"))?.[1])
  assert.notEqual(starter, process.pid, "a new program would first close the host's open files")
  const lost = once(sleeper, "close")
  process.kill(starter, "SIGKILL")
  await lost
  assert.deepEqual(await tryOut("cat", "again"), [0, null, "again", "", ""])
})

test.runIf(process.platform !== "win32")("a program on a silent drive holds up no other", async () => {
  startProgramsElsewhere()
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] })
  onTestFinished(() => void vi.useRealTimers())
  const refused = [
    startProgram("/silent/tool", []),
    startProgram("/bin/sh", [], { cwd: "/silent" }),
    startProgram("sh", [], { env: { PATH: "/silent:/bin" } }),
  ].map((start) => expect(start).rejects.toThrow("/silent does not answer"))
  const child = await startProgram("sh", ["-c", "exit 3"], { env: { PATH: "/bin:/silent" } })
  assert.deepEqual(await once(child, "exit"), [3, null])
  await vi.advanceTimersByTimeAsync(10_000)
  await Promise.all(refused)
})

test.runIf(process.platform !== "win32")("programs start when the application's own folder is gone", async () => {
  startProgramsElsewhere()
  const before = process.cwd()
  onTestFinished(() => process.chdir(before))
  const folder = mkdtempSync(join(tmpdir(), "gone-"))
  process.chdir(folder)
  assert.include(process.cwd(), "gone-") // Node.js remembers it
  rmdirSync(folder)
  assert.deepEqual(await tryOut("echo on"), [0, null, "on\n", "", ""])
})
