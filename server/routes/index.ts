import type { Route } from "../http.ts"
import * as accounts from "./accounts.ts"
import * as chats from "./chats.ts"
import * as computer from "./computer.ts"
import * as modelProxy from "./modelProxy.ts"
import * as quiet from "./quiet.ts"

interface Area {
  readonly routes: readonly Route[]
  /** Defined in this order, so that a table comes after those it refers to. */
  readonly tables?: readonly string[]
}

export const areas: readonly Area[] = [accounts, chats, computer, modelProxy, quiet]
