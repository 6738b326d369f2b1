/** Where the local account server takes its models from: an OpenAI-compatible address and the headers of its key. */
export interface ModelKey {
  readonly base: string
  readonly headers: Readonly<Record<string, string>>
  /** Sent in place of every model id, for an address that does not know the usual ones. */
  readonly model?: string
}

/** `server.json` in the server's folder, readable by its user alone. */
export interface LocalServerFile {
  readonly port: number
  readonly key: string
}

/** The server proves that it knows the key of `server.json`: `proof` is the HMAC of the nonce that was sent. */
export interface LocalServerHello {
  readonly version: string
  readonly proof: string
}

/** What each running application tells the server for as long as it stays. */
export interface LocalServerStay {
  readonly modelKey: ModelKey | null
}
