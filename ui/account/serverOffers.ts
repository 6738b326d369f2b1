import { recordOf } from "../../common/json.ts"
import type { ServerOffers } from "../../common/records/serverOffers.ts"

/** Whatever a server doesn't mention it has, but for single sign-on. */
export function serverOffersOf(capabilities: unknown): ServerOffers {
  const { google, sso, mail, billing, other_computers, always_on } = recordOf(capabilities)
  return {
    google: google !== false,
    sso: sso === true,
    mail: mail !== false,
    billing: billing !== false,
    otherComputers: other_computers !== false,
    alwaysOn: always_on !== false,
  }
}
