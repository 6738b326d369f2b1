// Which parts of a command the shell itself reads.

/** What the shells do with it, without what they only hand on. */
export const withoutTexts = (command: string): string =>
  withInnerCommands(command.slice(0, MAX_LENGTH)).replace(
    TEXT,
    (text, _quote, _end, afterIt) => afterIt ?? (/[\s(]|^#/.test(text) ? "_" : text),
  )

/** What is longer holds a document or code. */
const MAX_LENGTH = 20_000
/** As in `sh -c "npm test"`. */
const withInnerCommands = (command: string): string => command.replace(/\s-l?c\s(["'])(.*?)\1/gs, "\n$2\n")

/** In quotes, of a document within the command, or a remark. A word in quotes may be a file. */
const TEXT = /<<-?[ \t]*(["']?)(\w+)\1([^\n]*)\n.*?^[ \t]*\2$|"[^"]*"|'[^']*'|(?<!\S)#.*?$/gms

/** What the shell fills in, also that of `sh -c '…'`. */
export const filledInBy = (command: string): string =>
  withInnerCommands(command).replace(
    /("(?:\\.|[^"\\])*")|<<-?[ \t]*(["'])(\w+)\2([^\n]*)\n.*?^[ \t]*\3$|'[^']*'/gms,
    (_text, quoted, _quote, _end, afterIt) => quoted ?? afterIt ?? "_",
  )
