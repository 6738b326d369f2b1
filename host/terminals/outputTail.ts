const TERM_BUFFER_CAP = 65_536
const LINE_START_WITHIN = 2_048

/**
 * The last part of what a terminal has printed. It begins with a line where there is one, so that no escape sequence
 * has lost its beginning.
 */
export function appendTerminalBuffer(tail: string, text: string): string {
  const joined = tail + text
  if (joined.length <= TERM_BUFFER_CAP) return joined
  const kept = joined.slice(-TERM_BUFFER_CAP)
  return kept.slice(kept.slice(0, LINE_START_WITHIN).indexOf("\n") + 1)
}
