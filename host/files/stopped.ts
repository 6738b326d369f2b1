/** Whatever a tool writes asks this just before: a call that the user has stopped changes nothing more. */
export function refuseStopped(stop: AbortSignal | undefined): void {
  if (stop?.aborted) throw new Error("The user stopped this before it was done, so nothing was written.")
}
