import { countOf } from "../../../common/countOf.ts"
import { isRecord, listOf, textOf } from "../../../common/json.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"

const MAX_KEPT = 500
/** A night with many files. An agent reads it each time that it looks at Autopilot, and gets no more of it whole. */
const MAX_SHOWN_CHARS = 15_000
/** A task may write down a whole page. */
const MAX_LINE_CHARS = 2000

/** Something that has happened: its kind, a sentence for the user, and whatever else belongs to it. */
export interface AuditRecord {
  readonly kind: string
  readonly text: string
  readonly [field: string]: unknown
}

/** What Autopilot has done, in sentences, so that the user can see it the next morning. */
export function createHistory(file: () => string) {
  /** Read anew each time, because every instance writes down what its own machines do. */
  const all = (): readonly (AuditRecord & { readonly at: number })[] =>
    listOf(readJson<unknown>(file(), []))
      .filter(isRecord)
      .map((line) => ({ ...line, at: Number(line.at), kind: textOf(line.kind) || "task", text: textOf(line.text) }))

  return {
    write(record: AuditRecord): void {
      writeJson(file(), [...all(), { ...record, at: Date.now() }].slice(-MAX_KEPT))
    },
    /** The latest records, oldest first. */
    read: (count?: number) => all().slice(-Math.max(1, Number(count) || MAX_KEPT)),
    /** Oldest first. Whoever counts what ran has to know that there was more. */
    recent(): readonly string[] {
      const lines = all().map(({ at, text }) => `${timeText(at)} — ${withoutMiddle(text, MAX_LINE_CHARS)}`)
      let left = lines.length
      for (let room = MAX_SHOWN_CHARS; left > 0 && room >= lines[left - 1]!.length; ) room -= lines[--left]!.length
      return left > 0 ? [`(${countOf(left, "earlier line")} not shown)`, ...lines.slice(left)] : lines
    },
  }
}

function timeText(at: number): string {
  const time = new Date(at)
  const clock = time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })
  if (time.toDateString() === new Date().toDateString()) return clock
  return `${time.toLocaleDateString(undefined, { month: "short", day: "numeric" })}, ${clock}`
}
