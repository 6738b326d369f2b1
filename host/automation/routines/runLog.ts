import { readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { isRecord, parseJson } from "../../../common/json.ts"
import type { RoutineRun, RoutineRunPatch } from "../../../common/records/automation.ts"
import { isMissing } from "../../files/jsonFile.ts"
import { writeAtomicSync } from "../../files/writeAtomic.ts"
import { safeFileName } from "../recordFolder.ts"

const MAX_RUN_RECORDS = 300

/** The last runs of each routine: a file of JSON lines, the newest last. */
export function createRunLog(folder: () => string) {
  const place = (routineId: string) => join(folder(), `${safeFileName(routineId, 80)}.jsonl`)

  function read(routineId: string): RoutineRun[] {
    let text: string
    try {
      text = readFileSync(place(routineId), "utf8")
    } catch (error) {
      if (isMissing(error)) return []
      throw error
    }
    // The file is our own.
    return text.split("\n").map(parseJson).filter(isRecord) as unknown as RoutineRun[]
  }

  return {
    /** Newest first; 0 for all. */
    runs(routineId: string, limit = 100): readonly RoutineRun[] {
      const newest = read(routineId).reverse()
      return limit > 0 ? newest.slice(0, limit) : newest
    },
    /** Adds the run, or what has become known of it. Answers what the runs cost that the log had to drop. */
    record(run: RoutineRunPatch): number {
      const known = read(run.routineId)
      const isNew = !known.some(({ id }) => id === run.id)
      // What becomes of a run takes the place of what it waited for.
      const laidOver = (other: RoutineRun) => ({ ...other, ...(run.status && { error: undefined }), ...run })
      const runs = isNew ? [...known, run] : known.map((other) => (other.id === run.id ? laidOver(other) : other))
      const lines = runs.slice(-MAX_RUN_RECORDS).map((line) => `${JSON.stringify(line)}\n`)
      writeAtomicSync(place(run.routineId), lines.join(""))
      return runs.slice(0, -MAX_RUN_RECORDS).reduce((sum, { costUsd = 0 }) => sum + costUsd, 0)
    },
    remove: (routineId: string): void => rmSync(place(routineId), { force: true }),
  }
}
