import { Socket } from "node:net"
import { createInterface } from "node:readline"
import { runProgram } from "../processes/runProgram.ts"
import { startProgram } from "../processes/startProgram.ts"

// Access lists, labels and the like, which Node.js knows nothing of.

const PYTHON = "/usr/bin/python3"
const COPY_LIMIT_MS = 60_000

/** Says of each pair of files whether they have the same ones. A drive that does not answer holds up no other pair. */
const COMPARE = `
import errno, json, os, sys, threading

def attributes(path):
    try:
        return {name: os.getxattr(path, name) for name in os.listxattr(path)}
    except OSError as error:
        if error.errno == errno.ENOTSUP: return {}
        raise

def answer(number, one, other):
    try: same = attributes(one) == attributes(other)
    except OSError: same = False
    os.write(1, b"%d %d\\n" % (number, same))

for line in sys.stdin: threading.Thread(target=answer, args=json.loads(line), daemon=True).start()
os._exit(0)
`

let comparer: ReturnType<typeof startComparer> | undefined

/** Gives a new file what the old one has. Hardly any file has some, and a program for each of them would take long. */
export async function copyAttributes(from: string, to: string): Promise<void> {
  if (process.platform !== "linux") return
  // Another program does not share the host's open folders, but may go through them.
  const [old, made] = [from, to].map((path) => path.replace(/^\/proc\/self\//, `/proc/${process.pid}/`)) as [
    string,
    string,
  ]
  comparer ??= startComparer()
  if (await (await comparer)?.areSame(old, made)) return
  const args = ["--attributes-only", "--preserve=mode,xattr", "--", old, made]
  await runProgram("cp", args, { cwd: "/", timeoutMs: COPY_LIMIT_MS }).catch(() => {})
}

/** It ends with the host, whose end closes its input. Null when there is no Python. */
async function startComparer() {
  const waiting = new Map<number, (areSame: boolean) => void>()
  let count = 0
  let isRunning = true
  const program = await startProgram(PYTHON, ["-I", "-S", "-X", "utf8", "-c", COMPARE], {
    cwd: "/",
    stdio: ["pipe", "pipe", "ignore"],
  }).catch(() => null)
  if (!program) return null
  const end = () => {
    isRunning = false
    for (const answer of waiting.values()) answer(false)
    waiting.clear()
  }
  program.once("exit", end)
  program.stdin!.on("error", end)
  createInterface(program.stdout!).on("line", (line) => {
    const [number, areSame] = line.split(" ").map(Number)
    waiting.get(number!)?.(areSame === 1)
    waiting.delete(number!)
  })
  program.unref()
  // Both are sockets, which would keep the host alive.
  for (const stream of [program.stdin, program.stdout]) if (stream instanceof Socket) stream.unref()

  return {
    /** False also when nobody can say. */
    areSame: (one: string, other: string): Promise<boolean> =>
      new Promise((resolve) => {
        if (!isRunning) return resolve(false)
        waiting.set(++count, resolve)
        program.stdin!.write(`${JSON.stringify([count, one, other])}\n`)
      }),
  }
}
