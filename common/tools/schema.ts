import type { ToolSchema } from "../records/models.ts"

/** One parameter as JSON Schema. `Value` is what a call's argument is read into. */
export interface Parameter<Value = unknown> {
  readonly type?: "string" | "number" | "integer" | "boolean" | "array" | "object"
  readonly description?: string
  readonly enum?: readonly string[]
  /** 0: a required text may be empty. */
  readonly minLength?: 0
  readonly items?: Parameter
  /** In place of a type. What is given reaches the tool as it is. */
  readonly anyOf?: readonly Parameter[]
  readonly properties?: Readonly<Record<string, Parameter>>
  readonly required?: readonly string[]
  readonly value?: Value
}

/** By name. The names of required ones end in "*", which the model does not see. */
export type Parameters = Readonly<Record<string, Parameter>>

type ValueOf<P> = P extends Parameter<infer Value> ? Value : never

/** The arguments of a call, once `readArguments` has read them. */
export type ArgumentsOf<P extends Parameters> = {
  readonly [Name in keyof P as Name extends `${infer Plain}*` ? Plain : never]: ValueOf<P[Name]>
} & { readonly [Name in keyof P as Name extends `${string}*` ? never : Name]?: ValueOf<P[Name]> }

/** A tool as the model is told of it. */
export function toolSchema(name: string, description: string, parameters: Parameters): ToolSchema {
  const { required = [], ...fields } = record(parameters)
  return { type: "function", function: { name, description, parameters: { ...fields, required } } }
}

type Choice<Names extends readonly string[]> = Names[number]

export function text(description?: string): Parameter<string> {
  return { type: "string", ...described(description) }
}
export function textOrEmpty(description?: string): Parameter<string> {
  return { type: "string", ...described(description), minLength: 0 }
}
export function choice<const Names extends readonly string[]>(
  names: Names,
  description?: string,
): Parameter<Choice<Names>> {
  return { type: "string", ...described(description), enum: names }
}
export function number(description?: string): Parameter<number> {
  return { type: "number", ...described(description) }
}
export function integer(description?: string): Parameter<number> {
  return { type: "integer", ...described(description) }
}
export function flag(description?: string): Parameter<boolean> {
  return { type: "boolean", ...described(description) }
}
export function list<Item>(items: Parameter<Item>, description?: string): Parameter<readonly Item[]> {
  return { type: "array", ...described(description), items }
}
/** One of several kinds. */
export function either<const Kinds extends readonly Parameter[]>(
  kinds: Kinds,
  description?: string,
): Parameter<ValueOf<Kinds[number]>> {
  return { ...described(description), anyOf: kinds }
}
export function record<P extends Parameters>(fields: P, description?: string): Parameter<ArgumentsOf<P>> {
  const entries = Object.entries(fields)
  const required = entries.filter(([name]) => name.endsWith("*")).map(([name]) => plainName(name))
  return {
    type: "object",
    ...described(description),
    properties: Object.fromEntries(entries.map(([name, parameter]) => [plainName(name), parameter])),
    ...(required.length > 0 && { required }),
  }
}

const plainName = (name: string): string => name.replace(/\*$/, "")
const described = (description: string | undefined) => (description === undefined ? {} : { description })
