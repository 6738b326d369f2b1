import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/** What a made-up agent does when it is started. */
export interface AgentPart {
  /** Lines of its output; records are written as JSON. */
  readonly says?: readonly (string | object)[]
  readonly errors?: string
  /** Its exit code. Without one it ends well. */
  readonly code?: number
  readonly then?: "end" | "hang" | "flood"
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

  play(part: AgentPart): void {
    writeFileSync(join(this.#home, "part.json"), JSON.stringify(part))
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
  const input = readsInput ? fs.readFileSync(0, "utf8") : ""
  const call = { name, args, input, cwd: process.cwd(), env: process.env }
  fs.appendFileSync(`${home}/calls.jsonl`, `${JSON.stringify(call)}\n`)
  const part = JSON.parse(fs.readFileSync(`${home}/part.json`, "utf8"))
  for (const line of part.says ?? []) {
    fs.writeSync(1, `${typeof line === "string" ? line : JSON.stringify(line)}\n`)
  }
  fs.writeSync(2, part.errors ?? "")
  if (part.then === "hang") setInterval(() => {}, 1000)
  else if (part.then === "flood") for (;;) fs.writeSync(1, "x".repeat(65_536))
  else process.exit(part.code ?? 0)
}
