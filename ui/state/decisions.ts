import { nanoid } from "nanoid"
import type { Turn } from "./turnDrivers.ts"

type Resolvers<Answer> = Map<string, (answer: Answer) => void>

export interface PlanDecision {
  readonly approved: boolean
  readonly feedback?: string
}

export interface TaskDecision {
  readonly approved: boolean
  /** The turn was stopped before the user decided. */
  readonly stopped?: true
}

/** How the answer to every call begins that was refused because nobody could be asked. */
export const NOBODY_ASKED = "ERROR: This needs the user's approval, and nobody"

/** What the model of an unattended turn reads in place of the user's answer. */
export const UNATTENDED_DENIAL = `${NOBODY_ASKED} is watching this scheduled run, so it was refused. Do not retry it. Go on with what needs no approval, and say in your reply what was left undone.`

// Who waits for the answer to which card, by its token. Nothing of this survives a reload: a card that is decided
// later is only marked.
export const planApprovalResolvers: Resolvers<PlanDecision> = new Map()
export const taskApprovalResolvers: Resolvers<TaskDecision> = new Map()
export const toolApprovalResolvers: Resolvers<boolean> = new Map()
export const broadcastConfirmResolvers: Resolvers<boolean> = new Map()

/**
 * Lets a turn wait for the user. The caller shows a card with the token; the store's actions deliver the answer.
 * Stopping the turn answers `refusal`.
 */
export function awaitDecision<Answer>(
  resolvers: Resolvers<Answer>,
  turn: Turn,
  refusal: Answer,
): { readonly token: string; readonly answer: Promise<Answer> } {
  const token = nanoid(8)
  const answer = new Promise<Answer>((resolve) => {
    resolvers.set(token, resolve)
    turn.onStop(() => {
      resolvers.delete(token)
      resolve(refusal)
    })
  })
  return { token, answer }
}

/** Delivers an answer at most once. */
export function decide<Answer>(resolvers: Resolvers<Answer>, token: string, answer: Answer): void {
  const resolve = resolvers.get(token)
  resolvers.delete(token)
  try {
    resolve?.(answer)
  } catch {
    // The decision stands, whatever the waiting side does with it.
  }
}
