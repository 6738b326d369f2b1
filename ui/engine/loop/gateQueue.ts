/** "deny" stands for the usual refusal; a text of its own is what the model reads instead. */
export type GateAnswer = "allow" | "deny" | { readonly deny: string }

const REFUSAL =
  "ERROR: The user declined this action under the current permission mode. Do not retry the same call — take a different approach, or stop and explain what you need and why."

/**
 * Asks the permission gate about one call after the other, also when a script makes several at once: the user sees
 * one question at a time. Answers the refusal, or null when the call may run.
 */
export function createGateQueue(): (ask: () => Promise<GateAnswer>) => Promise<string | null> {
  let previous: Promise<unknown> = Promise.resolve()
  return (ask) => {
    const answer = previous.then(ask).catch((): GateAnswer => "deny")
    previous = answer
    return answer.then((decision) => {
      if (decision === "allow") return null
      return typeof decision === "object" ? decision.deny : REFUSAL
    })
  }
}
