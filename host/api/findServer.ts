import { createHmac, randomBytes } from "node:crypto"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../common/failure.ts"
import { isRecord, parseJson, textOf } from "../../common/json.ts"
import { type LocalServerFile, provenText } from "../../common/records/localServer.ts"
import { httpFetch } from "../http.ts"
import { keepLastLine } from "../processes/lastLine.ts"
import { type ProgramOptions, startProgram } from "../processes/startProgram.ts"

export interface ServerPlace {
  /** Where the server keeps its data. */
  readonly folder: string
  /** The server's program, and what runs it. */
  readonly program: string
  readonly executable: string
  /** Of the program: a server of another version is replaced. */
  readonly version: string
  /** The first port to try; 0 takes any free one. */
  readonly port: number
}

const portsTried = 10
const greetingWithinMs = 5_000
const startWithinMs = 10_000
/** Of two servers that start at once one ends, and the other answers a moment later. */
const rivalWithinMs = 500

/** Answers the address of the account server of this computer, started when it is not there; throws why it can't be. */
export async function findServer(place: ServerPlace, mayReplace: boolean): Promise<string> {
  for (const port of portsToTry(place)) {
    const met = port === 0 ? "nobody" : await greet(place.folder, port)
    if (met === "stranger") continue
    if (met !== "nobody") {
      if (met.version === place.version || !mayReplace) return address(port)
      await replace(place.folder, port)
    }
    const started = await start(place, port)
    if (started) return started
  }
  throw new Error("Other programs have taken all of its ports.")
}

function portsToTry({ folder, port }: ServerPlace): number[] {
  const last = readServerFile(folder)?.port
  const usual = port === 0 ? [0] : Array.from({ length: portsTried }, (_, i) => port + i)
  return last ? [last, ...usual.filter((candidate) => candidate !== last)] : usual
}

/** Null: a stranger has the port. */
async function start(place: ServerPlace, port: number): Promise<string | null> {
  let deadline = Date.now() + startWithinMs
  let reason = "It did not answer in time."
  void runServer(place, port).then((lastWords) => {
    reason = lastWords
    deadline = Math.min(deadline, Date.now() + rivalWithinMs)
  })
  while (Date.now() < deadline) {
    // Another application may have been quicker; what counts is who answers now.
    const found = port || readServerFile(place.folder)?.port
    const met = found ? await greet(place.folder, found) : "nobody"
    if (found && typeof met === "object") return address(found)
    if (port && met === "stranger") return null
    await wait(40)
  }
  // A connection of another program can hold the port without listening on it.
  if (port && reason.includes("EADDRINUSE")) return null
  throw new Error(reason)
}

/** Settles when the server has ended, with the last line that it wrote. What it writes joins the host's own output. */
async function runServer({ folder, program, executable, version }: ServerPlace, port: number): Promise<string> {
  const args = [program, "--folder", folder, "--port", String(port), "--version", version]
  // It outlives this application when another one still uses it.
  const options: ProgramOptions = { detached: true, stdio: ["ignore", "ignore", "pipe"], windowsHide: true }
  const child = await startProgram(executable, args, options).catch(messageOf)
  if (typeof child === "string") return child
  child.unref()
  const errors = child.stderr!
  const lastLine = keepLastLine(errors)
  errors.on("data", (text) => process.stderr.write(text))
  return new Promise((resolve) => child.once("close", () => resolve(lastLine() || "It ended at once.")))
}

async function replace(folder: string, port: number): Promise<void> {
  await askServer(folder, address(port), "POST", "/local/quit").catch(() => {})
  const deadline = Date.now() + startWithinMs
  while (Date.now() < deadline && (await greet(folder, port)) !== "nobody") await wait(40)
}

/** Only our server can prove that it knows the key of the server file. */
async function greet(folder: string, port: number): Promise<"nobody" | "stranger" | { readonly version: string }> {
  const nonce = randomBytes(16).toString("base64url")
  try {
    const asking = { timeoutMs: greetingWithinMs, redirect: "error" } as const
    const answer = await httpFetch(`${address(port)}/local/hello?nonce=${nonce}`, asking)
    const hello = parseJson(await answer.text())
    const key = serverKey(folder)
    if (!key) return "stranger"
    const proof = createHmac("sha256", key).update(provenText(port, nonce)).digest("base64url")
    return isRecord(hello) && hello.proof === proof ? { version: String(hello.version) } : "stranger"
  } catch (error) {
    const cause = error instanceof Error ? error.cause : null
    return isRecord(cause) && cause.code === "ECONNREFUSED" ? "nobody" : "stranger"
  }
}

/** A request for the server itself rather than for an account on it. */
export function askServer(
  folder: string,
  base: string,
  method: "GET" | "POST",
  path: string,
  body: object = {},
  signal?: AbortSignal,
) {
  return httpFetch(base + path, {
    method,
    headers: { Authorization: `Bearer ${serverKey(folder)}`, "Content-Type": "application/json" },
    body: method === "GET" ? null : JSON.stringify(body),
    signal,
  })
}

export const serverKey = (folder: string): string => readServerFile(folder)?.key ?? ""

function readServerFile(folder: string): LocalServerFile | null {
  try {
    const stored = parseJson(readFileSync(join(folder, "server.json"), "utf8"))
    return isRecord(stored) ? { port: Number(stored.port), key: textOf(stored.key) } : null
  } catch {
    return null
  }
}

const address = (port: number): string => `http://127.0.0.1:${port}`
