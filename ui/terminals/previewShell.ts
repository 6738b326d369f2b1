import type { Terminal } from "@xterm/xterm"

const coloured = (text: string, rgb: string) => `\x1b[38;2;${rgb}m${text}\x1b[0m`
const PROMPT = `${coloured("pmr", "106;212;163")} ${coloured("~", "155;160;170")} $ `
const WELCOME = "Pelmora terminal - preview mode (a real PTY runs in the desktop app)."

/** A small shell for a page without the application. Answers how to end it. */
export function attachPreviewShell(terminal: Terminal): () => void {
  let line = ""
  terminal.write(`${coloured(WELCOME, "155;160;170")}\r\n${PROMPT}`)
  const input = terminal.onData((typed) => {
    for (const character of typed) {
      if (character === "\r") {
        terminal.write(`\r\n${outputOf(line.trim())}${PROMPT}`)
        line = ""
      } else if (character === "\x7f") {
        if (line) terminal.write("\b \b")
        line = line.slice(0, -1)
      } else if (character === "\x03") {
        terminal.write(`^C\r\n${PROMPT}`)
        line = ""
      } else if (character >= " ") {
        line += character
        terminal.write(character)
      }
    }
  })
  return () => input.dispose()
}

function outputOf(line: string): string {
  const [command, ...words] = line.split(/\s+/)
  switch (command) {
    case "":
      return ""
    case "clear":
    case "cls":
      return "\x1b[2J\x1b[H"
    case "echo":
      return `${words.join(" ")}\r\n`
    case "pwd":
      return "~\r\n"
    case "ls":
      return "src   host   package.json   README.md\r\n"
    case "help":
      return "preview shell - try: echo, ls, pwd, clear. Real shells run in the desktop app.\r\n"
    default:
      return `${command}: command not found (preview shell)\r\n`
  }
}
