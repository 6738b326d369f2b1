const ESC = "\\u001b"
const CSI = "\\u009b"
const BEL = "\\u0007"

// Each of these reads its part in one go. As one expression they would try every way to divide a long run of ";",
// which freezes the page on output that anybody can print.
const opening = new RegExp(`[${ESC}${CSI}][[\\]()#;?]*`, "g")
const title = new RegExp(`[a-zA-Z\\d;]*${BEL}`, "y")
const parameters = /(?:\d{1,4}(?:;\d{0,4})*)?/y
const finalSign = /[\dA-PR-TZcf-ntqry=><~]/

/** What a terminal printed, without colours, cursor movements and window titles; each redrawn line as a line. */
export function cleanTerminalText(text: string | null | undefined): string {
  if (!text) return ""
  let clean = ""
  let from = 0
  opening.lastIndex = 0
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const end = endOfSequence(text, opening.lastIndex)
    if (end < 0) continue
    clean += text.slice(from, found.index)
    from = end
    opening.lastIndex = end
  }
  return (clean + text.slice(from)).replace(/\r(?!\n)/g, "\n")
}

/** -1: the sign that opened it stands alone. */
function endOfSequence(text: string, start: number): number {
  title.lastIndex = start
  if (title.test(text)) return title.lastIndex
  parameters.lastIndex = start
  parameters.test(text)
  const end = parameters.lastIndex
  if (finalSign.test(text.charAt(end))) return end + 1
  // The last digit may itself be what ends the sequence.
  for (let at = end; at > start; at--) if (text[at - 1] !== ";") return at
  return -1
}
