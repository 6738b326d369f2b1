import { messageOf } from "../../../common/failure.ts"
import { NOBODY_ASKED } from "../../state/decisions.ts"

/** "deny": the user said no. "unasked": nobody could be asked. A text of its own is what the model reads instead. */
export type GateAnswer = "allow" | "deny" | "unasked" | { readonly deny: string }

const refusals = {
  deny: "ERROR: The user declined this action under the current permission mode. Do not retry the same call — take a different approach, or stop and explain what you need and why.",
  unasked: `${NOBODY_ASKED} can be asked from here, so it was refused. Do not retry it or look for another way. Go on with what needs no approval, and say in your answer what was left undone and why.`,
} as const

/**
 * Asks the permission gate about one call after the other, also when a script makes several at once: the user sees
 * one question at a time. Answers the refusal, or null when the call may run.
 */
export function createGateQueue(): (ask: () => Promise<GateAnswer>) => Promise<string | null> {
  let previous: Promise<unknown> = Promise.resolve()
  return (ask) => {
    // What the question is about may not be there to be looked at.
    const answer = previous.then(ask).catch((error): GateAnswer => ({ deny: `ERROR: ${messageOf(error)}` }))
    previous = answer
    return answer.then((decision) => {
      if (decision === "allow") return null
      return typeof decision === "object" ? decision.deny : refusals[decision]
    })
  }
}
