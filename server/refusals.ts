/** An answer other than success. `detail` is one sentence for the user, or the list of faulty fields. */
export class Refusal extends Error {
  readonly status: number
  readonly detail: unknown

  constructor(status: number, detail: unknown) {
    super(typeof detail === "string" ? detail : "The request is not valid.")
    this.status = status
    this.detail = detail
  }
}

export function refuse(status: number, sentence: string): never {
  throw new Refusal(status, sentence)
}

export const notSignedIn = "Not signed in"

const messages = {
  missing: "Field required",
  string_too_short: "String is too short",
  string_too_long: "String is too long",
  string_type: "Value should be a text",
  bool_type: "Value should be true or false",
  int_type: "Value should be a whole number",
  list_type: "Value should be a list",
  dict_type: "Value should be a record",
  enum: "Value is not one of those offered",
  email: "Value is not a valid email address",
} as const

export type InvalidType = keyof typeof messages

export function invalid(field: string, type: InvalidType, ctx: Record<string, number> = {}): never {
  throw new Refusal(422, [{ type, loc: ["body", field], msg: messages[type], ctx }])
}
