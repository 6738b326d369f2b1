import type { ModelPrice } from "../../../common/models/cost.ts"
import type { Dialect } from "../../../common/models/providers.ts"
import type { ModelRequest } from "../../../common/records/models.ts"

/** The user's own account at a provider. Only the host fills this in; the page never sees any of it. */
interface OwnKeyRoute extends Dialect {
  readonly base: string
  readonly headers: Readonly<Record<string, string>>
  /** The model answers on the Responses protocol. */
  readonly responses: boolean
  /** False when it is known that the model does not reason. */
  readonly reasoning: boolean
  /** Undefined when nobody knows it. */
  readonly price?: ModelPrice
}

/** The page's request, completed with what only the host holds: `byo`, or the server's address and a token. */
export interface TurnRequest extends Omit<ModelRequest, "byoGroup"> {
  readonly byo?: OwnKeyRoute
  readonly apiBase?: string
  readonly accessToken?: string
}
