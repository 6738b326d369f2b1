import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/** What a made-up agent does when it is started. */
export interface AgentPart {
  /** Lines of its output; records are written as JSON. */
  readonly says?: readonly (string | object)[]
  readonly errors?: string
  /** Files, by their paths in the home folder. */
  readonly writes?: Readonly<Record<string, string>>
  /** Its exit code. Without one it ends well. */
  readonly code?: number
  readonly after?: "end" | "hang" | "flood"
}

/** One start of an agent, as the agent saw it. */
export interface AgentCall {
  readonly name: string
  readonly args: readonly string[]
  readonly input: string
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
}

/** Programs in a test's own home folder that speak like command-line agents. */
export class FakeAgents {
  readonly #home: string

  constructor(home: string, names: readonly string[] = ["claude", "codex", "grok"]) {
    this.#home = home
    for (const name of names) this.install(name, `(${act})(${JSON.stringify(home)}, ${JSON.stringify(name)})`)
    writeFileSync(join(home, "calls.jsonl"), "")
  }

  /** Puts a program of that name, written in JavaScript, where the application looks for it. */
  install(name: string, script: string): void {
    const folder = join(this.#home, ".local/bin")
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, name), `#!${process.execPath}\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }

  /** One for each of the next starts; the last one stays. */
  play(...parts: readonly AgentPart[]): void {
    writeFileSync(join(this.#home, "parts.json"), JSON.stringify(parts))
  }

  calls(): readonly AgentCall[] {
    const lines = readFileSync(join(this.#home, "calls.jsonl"), "utf8").split("\n")
    return lines.filter(Boolean).map((line) => JSON.parse(line) as AgentCall)
  }
}

/** Runs in the agent's own process, so it uses nothing from here. */
function act(home: string, name: string): void {
  const fs = process.getBuiltinModule("node:fs")
  const args = process.argv.slice(2)
  if (args[0] === "--version") {
    console.log(`${name} 1.2.3`)
    return
  }
  const readsInput = args.includes("-") || (name === "claude" && args.includes("-p"))
  const source = readsInput ? 0 : args[0] === "--prompt-file" ? args[1] : undefined
  const input = source === undefined ? "" : fs.readFileSync(source, "utf8")
  const call = { name, args, input, cwd: process.cwd(), env: process.env }
  fs.appendFileSync(`${home}/calls.jsonl`, `${JSON.stringify(call)}\n`)
  const parts = JSON.parse(fs.readFileSync(`${home}/parts.json`, "utf8"))
  // Its lists of tool servers and models are asked for at any time.
  const isListing = args[0] === "mcp" || args[0] === "debug"
  if (parts.length > 1 && !isListing) fs.writeFileSync(`${home}/parts.json`, JSON.stringify(parts.slice(1)))
  const [part] = parts
  for (const [path, text] of Object.entries(isListing ? {} : (part.writes ?? {}))) {
    fs.mkdirSync(process.getBuiltinModule("node:path").dirname(`${home}/${path}`), { recursive: true })
    fs.writeFileSync(`${home}/${path}`, String(text))
  }
  for (const line of part.says ?? []) {
    fs.writeSync(1, `${typeof line === "string" ? line : JSON.stringify(line)}\n`)
  }
  fs.writeSync(2, part.errors ?? "")
  if (part.after === "hang") setInterval(() => {}, 1000)
  else if (part.after === "flood") for (;;) fs.writeSync(1, "x".repeat(65_536))
  else process.exit(part.code ?? 0)
}
