import { nextConcession } from "../../../common/models/concessions.ts"
import type { Refusal } from "./postTurn.ts"
import type { RefusedParameters } from "./refusedParameters.ts"
import { type SendOptions, tunedFields } from "./requestBody.ts"
import type { TurnRequest } from "./turnRequest.ts"

interface RepairContext {
  readonly request: TurnRequest
  readonly refused: RefusedParameters
  /** Notes and reports the refused tier; answers the same send on the next one. */
  dropTier(tier: string, detail: string): SendOptions
}

export interface Repair {
  /** How to send the request again, or null when this repair does not fit the refusal. */
  change(refusal: Refusal, send: SendOptions, context: RepairContext): SendOptions | null
  readonly repeats?: true
}

export const namesTier = (text: string): boolean => /tier/i.test(text)

/** In this order; each sees the refusal that the ones before it left, and is tried once. */
export const repairs: readonly Repair[] = [
  {
    change: ({ status }, send, { request }) =>
      status === 400 && request.reasoning_effort === "max" ? { ...send, effort: "xhigh" } : null,
  },
  {
    repeats: true,
    change: ({ status, text }, send, { dropTier }) =>
      status === 400 && send.tier && namesTier(text) ? dropTier(send.tier, text.slice(0, 200)) : null,
  },
  {
    // These models think by default, so leaving the field out would be refused again.
    change: ({ status, text }, send, { request }) =>
      status === 400 &&
      request.byo &&
      !send.responses &&
      send.effort !== "none" &&
      /reasoning|effort|\/v1\/responses/i.test(text)
        ? { ...send, effort: "none" }
        : null,
  },
  {
    change: ({ status }, send) =>
      send.responses && (status === 404 || status === 405) ? { ...send, responses: false, effort: "none" } : null,
  },
  {
    change: ({ status, text }, send, { request, refused }) => {
      if (status !== 400 || !request.byo || refused.streamOptionsRejected) return null
      if (!/stream_options|include_usage/i.test(text)) return null
      refused.streamOptionsRejected = true
      return { ...send, usageOption: false }
    },
  },
  {
    // The server has made its own before it answers.
    repeats: true,
    change: (refusal, send, { request }) => {
      const made = request.byo && nextConcession(refusal, tunedFields(request, send), send.conceded)
      return made ? { ...send, conceded: [...send.conceded, made] } : null
    },
  },
  { change: ({ status }, send) => (status === 400 && send.tailMarker ? { ...send, tailMarker: false } : null) },
]
