import { FEATURES } from "../features.ts"
import type { MfaChallenge } from "../records/account.ts"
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
import type { ServerRequest } from "./request.ts"

const pageMethods = { ...account, ...organizations, ...automations, ...brain, ...documents, ...people, ...apps }

/**
 * Every method that is one plain request; those of the sign-in stand below. The account server on this
 * computer has no route for some, such as new passwords, and answers 404: they are for one elsewhere.
 */
export const methods = { ...pageMethods, ...connectors, ...memoryVaults, ...personalModel }

/** Those that the page may call. */
export const pageMethodNames = Object.keys(FEATURES.vrel ? { ...pageMethods, ...personalModel } : pageMethods)

/** The sign-in flows, which take several requests. `keepSignedIn` left out leaves that choice as it was. */
export interface SignInMethods {
  login(email: string, password: string, keepSignedIn?: boolean): SignedIn
  signup(email: string, password: string, keepSignedIn?: boolean): SignedIn
  mfaVerify(mfaToken: string, code: string, keepSignedIn?: boolean): SignedIn
  googleSignIn(keepSignedIn?: boolean): SignedIn
  ssoSignIn(email: string, keepSignedIn?: boolean): SignedIn
  logout(): Promise<void>
  deleteAccount(password: string): Promise<void>
}

/** The account's record as the server sends it, or the second step that the account asks for. */
type SignedIn = Promise<unknown | MfaChallenge>

type PageMethods = typeof pageMethods & typeof personalModel & SignInMethods

/** What the page may call. */
export type ServerMethod = keyof PageMethods
export type ServerArguments<Method extends ServerMethod> = Parameters<PageMethods[Method]>
export type ServerAnswer<Method extends ServerMethod> =
  ReturnType<PageMethods[Method]> extends ServerRequest<infer Answer>
    ? Answer
    : Awaited<ReturnType<PageMethods[Method]>>
