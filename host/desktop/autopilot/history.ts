import { isRecord, listOf, textOf } from "../../../common/json.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"

const MAX_KEPT = 500
const MAX_SHOWN = 40

/** What Autopilot has done, in sentences, so that the user can see it the next morning. */
export function createHistory(file: () => string) {
  let lines: readonly { readonly at: number; readonly text: string }[] | undefined

  const all = () => {
    lines ??= listOf(readJson<unknown>(file(), []))
      .filter(isRecord)
      .map(({ at, text }) => ({ at: Number(at), text: textOf(text) }))
    return lines
  }

  return {
    add(text: string): void {
      lines = [...all(), { at: Date.now(), text }].slice(-MAX_KEPT)
      writeJson(file(), lines)
    },
    /** Oldest first. */
    recent: () =>
      all()
        .slice(-MAX_SHOWN)
        .map(({ at, text }) => `${timeText(at)} — ${text}`),
  }
}

function timeText(at: number): string {
  const time = new Date(at)
  const clock = time.toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" })
  if (time.toDateString() === new Date().toDateString()) return clock
  return `${time.toLocaleDateString(undefined, { month: "short", day: "numeric" })}, ${clock}`
}
