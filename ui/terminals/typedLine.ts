const MAX_CHARS = 4000

/**
 * Follows what is typed into a terminal: takes the line so far and the next piece of input, and answers the line then.
 * `onEnter` gets each line that the piece ends.
 */
export function typedLine(before: string, piece: string, onEnter: (line: string) => void): string {
  let line = before
  // Shells ask for marks around what is pasted.
  const typed = piece.replace("\x1b[200~", "").replace("\x1b[201~", "")
  for (const character of typed) {
    if (character === "\r" || character === "\n") {
      onEnter(line)
      line = ""
    } else if (character === "\x7f" || character === "\b") line = line.slice(0, -1)
    else if (character === "\x03") line = ""
    // Cursor and function keys come as a sequence, after which nobody knows what stands in the line.
    else if (character === "\x1b") return ""
    else if (character >= " ") line += character
  }
  return line.slice(-MAX_CHARS)
}
