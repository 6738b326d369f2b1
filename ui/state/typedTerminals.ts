/** The terminals in which the user has typed, for as long as the page lives. */
const typedIn = new Set<string>()

/** `text` is what a terminal's view sends. Keys that move the cursor begin with Escape, as its own answers to programs do. */
export function noteTyped(terminalId: string, text: string): void {
  if (!text.startsWith("\x1b")) typedIn.add(terminalId)
}

export const hasUserTyped = (terminalId: string): boolean => typedIn.has(terminalId)
