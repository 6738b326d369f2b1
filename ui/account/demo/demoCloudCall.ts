/**
 * An imitation of the account's server in memory, so that sharing, co-editing, automations and runs can be shown without
 * one. `callServer` loads it, and only while the demo switch is on.
 */
import { coEditingMethods } from "./coEditing.ts"
import { documentMethods } from "./documents.ts"
import { routineMethods } from "./routines.ts"
import { runMethods } from "./runs.ts"

const methods = new Map<string, (...args: never[]) => unknown>(
  Object.entries({ ...coEditingMethods, ...documentMethods, ...routineMethods, ...runMethods }),
)

export function demoCloudCall(method: string, args: readonly unknown[]): unknown {
  const answer = methods.get(method)
  if (!answer) throw new Error(`demo cloud: unhandled method "${method}"`)
  // The page's own callers send what the real server takes. Copies, since nothing is shared with that one either.
  return structuredClone(answer(...(structuredClone(args) as never[])) ?? null)
}
