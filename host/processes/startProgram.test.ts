import { once } from "node:events"
import { readFileSync } from "node:fs"
import type { Socket } from "node:net"
import { text } from "node:stream/consumers"
import { assert, test } from "vitest"
import { startProgram, startProgramsElsewhere } from "./startProgram.ts"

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
