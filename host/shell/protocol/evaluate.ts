import type { Protocol } from "devtools-protocol"
import { withTimeLimit } from "../../timeLimit.ts"
import type { Session } from "./connection.ts"

const NO_ANSWER = "the page did not respond in time"

/** Runs code in a page and answers its value, a promise's when it has settled. Fails with the page's own message. */
export async function evaluate(
  session: Session,
  code: string,
  options: { timeoutMs?: number; userGesture?: boolean } = {},
): Promise<unknown> {
  const { timeoutMs, userGesture = true } = options
  const started = performance.now()
  const evaluated = session.send("Runtime.evaluate", {
    expression: code,
    userGesture,
    timeout: timeoutMs, // ends a loop, but does not limit the wait for a promise
  })
  const answer = evaluated.then(
    (found) => (found.exceptionDetails ? found : readValue(session, found.result)),
    (error: Error) => {
      // Only its time limit ends code that way, and sometimes the browser has it for a failure of the command.
      throw error.message === "Execution was terminated" ? new Error(NO_ANSWER) : error
    },
  )
  const { result, exceptionDetails } = await withTimeLimit(answer, timeoutMs, NO_ANSWER)
  if (!exceptionDetails) return result.value
  const isTooLate = timeoutMs !== undefined && performance.now() - started >= timeoutMs
  throw new Error(isTooLate ? NO_ANSWER : await messageOf(session, exceptionDetails))
}

/**
 * The object is held by its id until it has been read: a promise that the browser awaits as part of the evaluation may
 * be collected before it settles.
 */
async function readValue(session: Session, result: Protocol.Runtime.RemoteObject) {
  const { objectId, subtype } = result
  if (!objectId) return { result, exceptionDetails: undefined }
  const functionDeclaration = "function () { return this }"
  const read =
    subtype === "promise"
      ? session.send("Runtime.awaitPromise", { promiseObjectId: objectId, returnByValue: true })
      : session.send("Runtime.callFunctionOn", { objectId, functionDeclaration, returnByValue: true })
  return read.finally(() => session.tell("Runtime.releaseObject", { objectId }))
}

async function messageOf(session: Session, { exception, text }: Protocol.Runtime.ExceptionDetails): Promise<string> {
  if (!exception?.objectId) return String(exception?.value ?? exception?.description ?? text)
  const { objectId, description } = exception
  const functionDeclaration = "function () { return String(this.message ?? this) }"
  const read = await session
    .send("Runtime.callFunctionOn", { objectId, functionDeclaration, returnByValue: true })
    .catch(() => undefined)
  session.tell("Runtime.releaseObject", { objectId })
  return String(read?.result.value ?? description ?? text)
}
