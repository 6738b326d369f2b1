import { messageOf } from "../../common/failure.ts"

type Failure = { readonly ok: false; readonly error: string }

/** The answer of a call whose failure leaves things as they are, or undefined. */
export async function quietly<Answer>(call: Promise<Answer> | undefined): Promise<Answer | undefined> {
  try {
    return await call
  } catch {
    return undefined
  }
}

/** The answer of a call whose failure the user gets to read. Undefined when nobody could be asked. */
export async function answered<Answer>(call: Promise<Answer> | undefined): Promise<Answer | Failure | undefined> {
  try {
    return await call
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

const RETRY_DELAYS_MS = [250, 500, 1_000, 2_000, 4_000]

/** The answer of a call that is made again for some seconds while it fails. Undefined when it has failed for good. */
export async function patiently<Answer>(call: () => Promise<Answer> | undefined): Promise<Answer | undefined> {
  for (const delayMs of RETRY_DELAYS_MS) {
    try {
      return await call()
    } catch {
      await wait(delayMs)
    }
  }
  return quietly(call())
}

export function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
