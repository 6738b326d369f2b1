/** A failure of the account's server, told in one sentence for the user. */
export class ServerError extends Error {
  /** Absent when no answer came. */
  readonly status: number | undefined

  constructor(sentence: string, status?: number) {
    super(sentence)
    this.status = status
  }
}
