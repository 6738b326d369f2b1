// A command with its arguments as one line, as a person types it: quotation marks keep together what belongs together,
// and there are no escapes.

interface CommandLine {
  readonly command: string
  readonly args: readonly string[]
}

export function parseCommandLine(line: string): CommandLine {
  const words = [...line.matchAll(/(?:"[^"]*"|'[^']*')+|\S+/g)].map(([word]) =>
    /^(?:"[^"]*"|'[^']*')+$/.test(word) ? word.replace(/"([^"]*)"|'([^']*)'/g, "$1$2") : word,
  )
  const [command = "", ...args] = words
  return { command, args }
}

/** The line that `parseCommandLine` reads as these words. */
export const formatCommandLine = (command = "", args: readonly string[] = []): string =>
  command ? [command, ...args].map(quoted).join(" ") : ""

function quoted(word: string): string {
  if (word && !/^["']|\s/.test(word)) return word
  if (!word.includes('"')) return `"${word}"`
  if (!word.includes("'")) return `'${word}'`
  return word.replace(/"+|[^"]+/g, (run) => (run.startsWith('"') ? `'${run}'` : `"${run}"`))
}
