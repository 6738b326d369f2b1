// Written by their numbers, because nobody sees the characters themselves.
const ESC = "\\u001b"
const BELL = "\\u0007"

const LINK_MARK = new RegExp(`${ESC}\\]8;;[^${BELL}${ESC}]*(?:${BELL}|${ESC}\\\\)`, "g")
const CONTROL = new RegExp(`[${ESC}\\u009b][[()#;?]*(?:\\d{1,4}(?:;\\d{0,4})*)?[\\dA-PR-TZcf-nqrty=><~]`, "g")
const BEGUN = new RegExp(`${ESC}(?:\\]8;[^${BELL}${ESC}]*|[[()#;?\\d]*)$`)

/** A terminal's output as plain text. The visible text of links stays. */
export const stripAnsi = (text: string): string => text.replace(LINK_MARK, "").replace(CONTROL, "")

/** The same for output in pieces: a sequence that has only begun is held back until its end arrives. */
export function ansiStripper(): (piece: string) => string {
  let begun = ""
  return (piece) => {
    const text = begun + piece
    begun = BEGUN.exec(text)?.[0] ?? ""
    return stripAnsi(text.slice(0, text.length - begun.length))
  }
}
