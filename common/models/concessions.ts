import type { JsonRecord } from "../json.ts"

/** A change to a chat-completions request after its endpoint has refused a field that is mere fine-tuning. */
export interface Concession {
  /** Words of the refusal. */
  readonly after: RegExp
  readonly field: string
  /** Without one the field is left out. */
  readonly value?: string
  /** What the endpoint calls the field. */
  readonly name?: string
}

const concessions: readonly Concession[] = [
  // OpenAI's models take tools on this protocol only while they do not think, which they do by default.
  { after: /\/v1\/responses/, field: "reasoning_effort", value: "none" },
  { after: /reasoning|effort|thinking/i, field: "reasoning_effort" },
  { after: /temperature/i, field: "temperature" },
  // Mistral knows the limit by its older name alone.
  { after: /max_completion_tokens/i, field: "max_completion_tokens", name: "max_tokens" },
  { after: /max_(completion_)?tokens/i, field: "max_tokens" },
  { after: /max_(completion_)?tokens/i, field: "max_completion_tokens" },
  { after: /stream_options|include_usage/i, field: "stream_options" },
]

/** What to give up after a refusal, beside what was given up before. Undefined when it names nothing that can go. */
export const nextConcession = (
  { status, text }: { readonly status: number; readonly text: string },
  request: JsonRecord,
  made: readonly Concession[],
): Concession | undefined =>
  status === 400 || status === 422
    ? concessions.find((one) => !made.includes(one) && request[one.field] !== one.value && one.after.test(text))
    : undefined

export function conceding(request: JsonRecord, made: readonly Concession[]): JsonRecord {
  return made.reduce((fields, { field, value, name = field }) => {
    const { [field]: given, ...others } = fields
    if (given === undefined && value === undefined) return fields
    return name === field && value === undefined ? others : { ...others, [name]: value ?? given }
  }, request)
}

/** What the models of one address have refused since the start, so that they are not asked for it again. */
export class KnownConcessions {
  readonly #made = new Map<string, readonly Concession[]>()

  of(request: JsonRecord): readonly Concession[] {
    return this.#made.get(kindOf(request)) ?? []
  }

  /** To be called when the request was accepted after all. */
  keep(request: JsonRecord, made: readonly Concession[]): void {
    if (made.length > 0) this.#made.set(kindOf(request), made)
  }
}

/** A model may take a field at another level, or without tools. */
const kindOf = ({ model, reasoning_effort: effort, tools }: JsonRecord) =>
  JSON.stringify([model, effort, Boolean(tools)])
