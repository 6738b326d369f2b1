import type { Route } from "../http.ts"
import * as accounts from "./accounts.ts"
import * as apps from "./apps.ts"
import * as automations from "./automations.ts"
import * as brain from "./brain.ts"
import * as browserSignIn from "./browserSignIn.ts"
import * as chats from "./chats.ts"
import * as coediting from "./coediting.ts"
import * as computer from "./computer.ts"
import * as connectors from "./connectors.ts"
import * as documents from "./documents.ts"
import * as friends from "./friends.ts"
import * as modelProxy from "./modelProxy.ts"
import * as shares from "./shares.ts"
import * as teamInvites from "./teamInvites.ts"
import * as teamSetup from "./teamSetup.ts"
import * as teams from "./teams.ts"
import * as twoStep from "./twoStep.ts"
import * as vaults from "./vaults.ts"
import * as versions from "./versions.ts"

interface Area {
  readonly routes: readonly Route[]
  /** Defined in this order, so that a table comes after those it refers to. */
  readonly tables?: readonly string[]
}

export const areas: readonly Area[] = [
  accounts,
  twoStep,
  browserSignIn,
  teams,
  teamInvites,
  teamSetup,
  friends,
  chats,
  documents,
  shares,
  coediting,
  versions,
  vaults,
  brain,
  automations,
  apps,
  connectors,
  modelProxy,
  computer,
]
