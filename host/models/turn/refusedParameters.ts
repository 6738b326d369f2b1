import { KnownConcessions } from "../../../common/models/concessions.ts"

/**
 * What endpoints have refused since the host started. Every later request leaves it out at once, so a refusal costs
 * one extra round trip in the whole run.
 */
export interface RefusedParameters {
  tailMarkerRejected: boolean
  streamOptionsRejected: boolean
  readonly serviceTierRejected: Set<string>
  readonly conceded: KnownConcessions
}

export const noRefusals = (): RefusedParameters => ({
  tailMarkerRejected: false,
  streamOptionsRejected: false,
  serviceTierRejected: new Set(),
  conceded: new KnownConcessions(),
})

const TIER_LADDER: Readonly<Record<string, string | undefined>> = { ultrafast: "fast" }

/** The best tier below this one that nobody has refused; none is the default tier. */
export function nextTier(tier: string, refused: ReadonlySet<string>): string | undefined {
  const next = TIER_LADDER[tier]
  return next && refused.has(next) ? nextTier(next, refused) : next
}
