import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { openDatabase } from "../server/database.ts"
import { areas } from "../server/routes/index.ts"
import { listedRuns } from "../server/runs.ts"

const RUNS = 17_000

/** How long the account server is busy with the list of two years of hourly runs. */
export function runListTimes(rounds: number): number[] {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-bench-"))
  const database = openDatabase(
    join(folder, "server.db"),
    areas.flatMap(({ tables = [] }) => tables),
    Date.now(),
  )
  try {
    database.define("pragma foreign_keys = off")
    const transcript = "What the workflow found out this time. ".repeat(250)
    database.transaction(() => {
      for (let run = 0; run < RUNS; run++) {
        const progress = {
          id: `run${run}`,
          status: "succeeded",
          created_at: new Date(run).toISOString(),
          segments: [{ kind: "text", text: transcript }],
          output_text: transcript,
          output_preview: transcript.slice(0, 400),
        }
        const row = { id: progress.id, automation: "a", status: progress.status, created_at: run }
        database.insert("runs", { ...row, progress: JSON.stringify(progress), state: transcript })
      }
    })
    return Array.from({ length: rounds }, () => {
      const start = performance.now()
      listedRuns(database, "a", false)
      return performance.now() - start
    })
  } finally {
    database.close()
    rmSync(folder, { recursive: true })
  }
}
