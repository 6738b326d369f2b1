const AGENT_RUN_SLOTS = 4

let used = 0
const waiting: (() => void)[] = []

/**
 * Sub-agents and corpus extractors of all chats share a few places, so that they cannot crowd out the user's own
 * requests. Who waits gets the next free place in turn. Every place that is taken has to be released once.
 */
export function acquireAgentSlot(): Promise<void> {
  if (used >= AGENT_RUN_SLOTS) return new Promise((resolve) => waiting.push(resolve))
  used++
  return Promise.resolve()
}

export function releaseAgentSlot(): void {
  const next = waiting.shift()
  if (next) next()
  else used = Math.max(0, used - 1)
}

/** Refusals that go away as soon as other requests have ended. */
export function isRateRefusal(message: string): boolean {
  return /\b429\b|too many concurrent/i.test(message)
}
