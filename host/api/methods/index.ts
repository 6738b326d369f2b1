import { FEATURES } from "../../../common/features.ts"
import { account } from "./account.ts"
import { apps } from "./apps.ts"
import { automations } from "./automations.ts"
import { brain } from "./brain.ts"
import { connectors } from "./connectors.ts"
import { documents } from "./documents.ts"
import { memoryVaults } from "./memoryVaults.ts"
import { organizations } from "./organizations.ts"
import { people } from "./people.ts"
import { personalModel } from "./personalModel.ts"

const pageMethods = { ...account, ...organizations, ...automations, ...brain, ...documents, ...people, ...apps }

/** Every method that is one plain request; the sign-in flows add theirs in `signIn.ts`. */
export const methods = { ...pageMethods, ...connectors, ...memoryVaults, ...personalModel }

/** Those that the page may call. */
export const pageMethodNames = Object.keys(FEATURES.vrel ? { ...pageMethods, ...personalModel } : pageMethods)
