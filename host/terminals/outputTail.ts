const TERM_BUFFER_CAP = 65_536
const LINE_START_WITHIN = 2_048

/** The end of what a terminal has printed. */
export interface OutputTail {
  readonly text: string
  /** What was switched on and off before, such as an editor's screen, by its number. The last one comes last. */
  readonly switches: ReadonlyMap<string, string>
}

export const NOTHING_PRINTED: OutputTail = { text: "", switches: new Map() }

/** The text begins with a line where there is one, so that no escape sequence has lost its beginning. */
export function withOutput({ text: before, switches }: OutputTail, text: string): OutputTail {
  const joined = before + text
  if (joined.length <= TERM_BUFFER_CAP) return { text: joined, switches }
  const kept = joined.slice(-TERM_BUFFER_CAP)
  const start = joined.length - kept.length + kept.slice(0, LINE_START_WITHIN).indexOf("\n") + 1
  return { text: joined.slice(start), switches: switchesAfter(switches, joined, start) }
}

/** Shows on an empty screen what the terminal shows, as far as that is kept. */
export function replayOf({ text, switches }: OutputTail): string {
  return [...switches].map(([number, state]) => `\x1b[?${number}${state}`).join("") + text
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: the sequences begin with one
const SWITCH = /\x1b(?:c|\[\?([\d;]+)([hl]))/g
const LONGEST_SWITCH = 64

function switchesAfter(before: OutputTail["switches"], text: string, end: number): OutputTail["switches"] {
  const switches = new Map(before)
  for (const { index, 1: numbers, 2: state } of text.slice(0, end + LONGEST_SWITCH).matchAll(SWITCH)) {
    if (index >= end) break
    if (!numbers || !state) switches.clear()
    for (const number of numbers?.split(";") ?? []) {
      switches.delete(number)
      switches.set(number, state!)
    }
  }
  return switches
}
