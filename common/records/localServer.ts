import type { ModelPrices } from "../models/cost.ts"

/** Where the local account server takes its models from: an OpenAI-compatible address and the headers of its key. */
export interface ModelKey {
  readonly base: string
  readonly headers: Readonly<Record<string, string>>
  /** The id of a known provider. */
  readonly provider?: string
  /** The group of saved keys that it comes from. */
  readonly group?: string
  /** Sent in place of every model id, for an address that does not know the usual ones. */
  readonly model?: string
  /** What its models cost, as far as it is known. */
  readonly prices?: ModelPrices
}

/** The models of a provider that is no router. They answer in place of whatever model a request names. */
export interface StandIns {
  /** Its name; "" for an address that is no known provider's. */
  readonly provider: string
  readonly group?: string
  /** Empty while the provider does not answer. */
  readonly models: readonly StandInModel[]
}

export interface StandInModel {
  readonly id: string
  readonly contextTokens?: number
}

/** `server.json` in the server's folder, readable by its user alone. */
export interface LocalServerFile {
  readonly port: number
  readonly key: string
}

/** The server proves that it knows the key of `server.json`: `proof` is the HMAC of `provenText`. */
export interface LocalServerHello {
  readonly version: string
  readonly proof: string
}

/** With the port in it, a stranger on another port gains nothing by passing the question on to the real server. */
export const provenText = (port: number, nonce: string): string => `${port} ${nonce}`

/** What each running application tells the server for as long as it stays. */
export interface LocalServerStay {
  /** The preferred one first. */
  readonly modelKeys: readonly ModelKey[]
  /** The provider whose saved key cannot be read on this computer, when there is no other key. */
  readonly unreadableKey?: string
}
