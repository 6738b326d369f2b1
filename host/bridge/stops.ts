/** The Stop of those who have calls of several steps running: the chats and sub-agents, by their ids. */
export function createStops() {
  const running = new Map<AbortController, string>()
  return {
    /** Hands the work a signal that tells when it is to end, or to begin no further step. */
    async during<Answer>(caller: string, work: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
      const stop = new AbortController()
      running.set(stop, caller)
      try {
        return await work(stop.signal)
      } finally {
        running.delete(stop)
      }
    },
    stop(caller: string): void {
      for (const [stop, owner] of running) if (owner === caller) stop.abort()
    },
  }
}
