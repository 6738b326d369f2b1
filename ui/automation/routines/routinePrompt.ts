import { dateForModel } from "../../../common/dateForModel.ts"
import type { Routine } from "../../../common/records/automation.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"

const ROUTINE_NOTES_CHARS = 12_000
const DIVIDER = "\n\n---\n\n"

const UNATTENDED_RUN_PREAMBLE =
  "This run is on a schedule and nobody is watching it. Do not ask questions or wait for approval — there is no one to answer, and the run is cut short if you wait. Decide with what you have, do the work, and say what you assumed."

/** The last message in a conversation that is nearly full. */
export const rollingHandoverPrompt = [
  "This conversation has nearly filled its context window and is about to be replaced by a fresh one.",
  "Write everything the next conversation needs into your notes file now: what you are working on, what is done and what is not, what you tried that did not work, and what to do first next time. Assume that the next conversation sees nothing but that file.",
  "Then reply with a one-line confirmation and nothing else.",
].join("\n\n")

export interface RoutinePromptFacts {
  readonly run: number
  readonly iteration: number
  /** The notes file's text. */
  readonly state: string
  /** Why the notes cannot be read. */
  readonly notesProblem?: string | undefined
  /** The chat's last reply. */
  readonly last: string
  readonly isFirstInChat: boolean
  /** The run could not write its notes without asking, so it is only shown them. */
  readonly isReadOnly?: boolean
}

export function buildRoutinePrompt(
  { prompt, firstPrompt, stateFile }: Pick<Routine, "prompt" | "firstPrompt" | "stateFile">,
  facts: RoutinePromptFacts,
): string {
  const text = facts.isFirstInChat && firstPrompt?.trim() ? firstPrompt : prompt
  const filled = fillRoutineTemplate(text, facts)
  return [...(stateFile ? [notesSection(stateFile, facts)] : []), UNATTENDED_RUN_PREAMBLE, filled].join(DIVIDER)
}

function notesSection(file: string, { state, notesProblem, isReadOnly }: RoutinePromptFacts): string {
  const notes = state.trim()
  const isLong = notes.length > ROUTINE_NOTES_CHARS
  const shown = notesProblem
    ? `_(They could not be read: ${notesProblem})_`
    : shortened(notes) || "_(empty — this is the first run, or nothing has been written yet.)_"
  return [`## Your notes so far — \`${file}\``, shown, ...(isReadOnly ? [] : ["", notesOrder()])].join("\n")

  function notesOrder(): string {
    if (notesProblem) {
      return `Do not write \`${file}\`: that would replace what is in it. Say in your answer that it could not be read, and what the next run has to know.`
    }
    const order = `Before you finish, write \`${file}\` so it reflects where things now stand. It is the only thing that survives into your next run — this conversation may not.`
    const howTo = `The file is longer than what you see here. Change it with edit_file, or read all of it with read_file first: write_file replaces the whole file.`
    return isLong ? `${order} ${howTo}` : order
  }
}

/** What is newest stands at the end of most notes, and at the beginning of some. */
const shortened = (notes: string): string =>
  withoutMiddle(notes, ROUTINE_NOTES_CHARS, {
    head: 1 / 4,
    note: (left) => `${left} characters are left out here; read_file shows them`,
  })

/** Puts in what names in double braces stand for. A name that means nothing stays as it is. */
export function fillRoutineTemplate(
  text: string,
  { run, iteration, last, state }: Pick<RoutinePromptFacts, "run" | "iteration" | "last" | "state">,
  now = new Date(),
): string {
  const time = now.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" })
  const date = dateForModel(now)
  const values: Readonly<Record<string, string>> = {
    run: String(run),
    iteration: String(iteration),
    last,
    state,
    date,
    time,
    datetime: `${date} ${time}`,
  }
  return text.replace(/\{\{\s*(\w+)\s*\}\}/g, (placeholder, name: string) => {
    const key = name.toLowerCase()
    return Object.hasOwn(values, key) ? values[key]! : placeholder
  })
}
