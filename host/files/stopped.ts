/** Whatever a tool writes asks this just before: a call that the user has stopped changes nothing more. */
export function refuseStopped(stop: AbortSignal | undefined, what: string): void {
  if (stop?.aborted) throw new Error(stoppedBefore(what))
}

export const stoppedBefore = (what: string): string => `The user stopped this before ${what} was written.`
