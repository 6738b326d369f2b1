import { execFileSync, spawnSync } from "node:child_process"
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { ToolResult } from "../common/records/tools.ts"
import type { App } from "../test/app.ts"

const FILES = 50_000
const FILES_PER_FOLDER = 10

/** How long a search over a large checkout takes, against the fastest program for it on this computer. */
export async function searchTimes(app: App, rounds: number): Promise<{ own: number[]; program: number[] }> {
  makeCheckout(app.work)
  const program = spawnSync("rg", ["--version"]).status === 0 ? "rg" : "grep"
  const args = program === "rg" ? ["-n", "needle\\w+\\(", "."] : ["-rnE", "needle\\w+\\(", "."]
  const times: { own: number[]; program: number[] } = { own: [], program: [] }
  for (let round = 0; round < rounds; round++) {
    let start = performance.now()
    const theirs = execFileSync(program, args, { cwd: app.work, encoding: "utf8" }).trim().split("\n").length
    times.program.push(performance.now() - start)
    start = performance.now()
    const answer = await app.bridge<ToolResult>("invokeTool", "grep", { pattern: "needle\\w+\\(" }, app.work)
    times.own.push(performance.now() - start)
    const ours = answer.result?.split("\n").length
    if (ours !== theirs) throw new Error(`grep found ${ours} lines, ${program} ${theirs}.`)
  }
  return times
}

function makeCheckout(folder: string): void {
  const lines =
    "export function render(items: readonly Item[]): string {\n  return items.map((item) => item.name).join()\n}\n"
  for (let file = 0; file < FILES; file++) {
    const place = join(folder, `package${file % 50}`, `part${Math.floor(file / 50 / FILES_PER_FOLDER)}`)
    if (Math.floor(file / 50) % FILES_PER_FOLDER === 0) mkdirSync(place, { recursive: true })
    const content = lines.repeat(10 + (file % 80))
    writeFileSync(join(place, `file${file}.ts`), file % 1000 === 0 ? `${content}needleInHaystack(${file})\n` : content)
  }
}
