import type { HostResult } from "./records/account.ts"

/** What was thrown, as text. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** A reason, for the middle or the end of another sentence. */
export const withoutStop = (reason: string): string => reason.replace(/\.$/, "")

/** Runs the operation and answers a failure with its sentence instead of throwing it. */
export function attempt<T extends object>(run: () => T): HostResult<T> {
  try {
    return { ok: true, ...run() }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

/** The same for an operation that takes its time. */
export async function attemptAsync<T extends object>(run: () => Promise<T>): Promise<HostResult<T>> {
  try {
    return { ok: true, ...(await run()) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
