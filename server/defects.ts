/** Tells where something went wrong, and never what was being worked on: a message may quote it. */
export function logDefect(place: string, error: unknown): void {
  const stack = error instanceof Error ? (error.stack ?? "").split("\n").filter((line) => /^\s+at /.test(line)) : []
  console.error([`${place} failed: ${error instanceof Error ? error.name : typeof error}`, ...stack].join("\n"))
}
