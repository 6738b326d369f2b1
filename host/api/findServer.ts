import { spawn } from "node:child_process"
import { createHmac, randomBytes } from "node:crypto"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { isRecord, parseJson } from "../../common/json.ts"
import type { LocalServerFile } from "../../common/records/localServer.ts"
import { httpFetch } from "../http.ts"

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

/** Answers the address of the account server of this computer, started when it is not there; null when it can't be. */
export async function findServer(place: ServerPlace, mayReplace: boolean): Promise<string | null> {
  for (const port of portsToTry(place)) {
    const met = port === 0 ? "nobody" : await greet(place.folder, port)
    if (met === "stranger") continue
    if (met === "nobody") return start(place, port)
    if (met.version === place.version || !mayReplace) return address(port)
    await replace(place.folder, port)
    return start(place, port)
  }
  return null
}

function portsToTry({ folder, port }: ServerPlace): number[] {
  const last = readServerFile(folder)?.port
  const usual = port === 0 ? [0] : Array.from({ length: portsTried }, (_, i) => port + i)
  return last ? [last, ...usual.filter((candidate) => candidate !== last)] : usual
}

async function start(place: ServerPlace, port: number): Promise<string | null> {
  const { folder, program, executable, version } = place
  const args = [program, "--folder", folder, "--port", String(port), "--version", version]
  // It outlives this application when another one still uses it.
  const child = spawn(executable, args, { detached: true, stdio: "ignore", windowsHide: true })
  child.on("error", () => {})
  child.unref()
  const deadline = Date.now() + startWithinMs
  while (Date.now() < deadline) {
    // Another application may have been quicker; what counts is who answers now.
    const found = readServerFile(folder)?.port
    if (found && typeof (await greet(folder, found)) === "object") return address(found)
    await wait(40)
  }
  return null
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
    const answer = await httpFetch(`${address(port)}/local/hello?nonce=${nonce}`, { timeoutMs: greetingWithinMs })
    const hello = parseJson(await answer.text())
    const key = readServerFile(folder)?.key ?? ""
    const proof = createHmac("sha256", key).update(nonce).digest("base64url")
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
    headers: { Authorization: `Bearer ${readServerFile(folder)?.key ?? ""}`, "Content-Type": "application/json" },
    body: method === "GET" ? null : JSON.stringify(body),
    signal,
  })
}

function readServerFile(folder: string): LocalServerFile | null {
  try {
    const stored = parseJson(readFileSync(join(folder, "server.json"), "utf8"))
    return isRecord(stored) ? { port: Number(stored.port), key: String(stored.key) } : null
  } catch {
    return null
  }
}

const address = (port: number): string => `http://127.0.0.1:${port}`
