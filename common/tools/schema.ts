import type { ToolSchema } from "../records/models.ts"

/** One parameter as JSON Schema. */
export interface ParameterSchema {
  readonly type: "string" | "number" | "integer" | "boolean" | "array" | "object"
  readonly description?: string
  readonly enum?: readonly (string | number)[]
  readonly items?: ParameterSchema
  readonly properties?: Readonly<Record<string, ParameterSchema>>
  readonly required?: readonly string[]
  readonly default?: unknown
}

/** A tool as the model is told of it. Names of required parameters end in "*", which the model does not see. */
export function toolSchema(
  name: string,
  description: string,
  parameters: Readonly<Record<string, ParameterSchema>>,
): ToolSchema {
  return { type: "function", function: { name, description, parameters: { ...objectSchema(parameters) } } }
}

/** An object whose required fields end in "*". */
export function objectSchema(fields: Readonly<Record<string, ParameterSchema>>): ParameterSchema {
  const names = Object.keys(fields)
  const properties = Object.fromEntries(Object.entries(fields).map(([name, schema]) => [plainName(name), schema]))
  const required = names.filter((name) => name.endsWith("*")).map(plainName)
  return { type: "object", properties, ...(required.length > 0 && { required }) }
}

const plainName = (name: string): string => name.replace(/\*$/, "")

type Text = string | undefined
type Choices = readonly string[] | undefined

const described = (description: Text) => (description === undefined ? {} : { description })

export const text = (description?: string, choices?: Choices): ParameterSchema => ({
  type: "string",
  ...described(description),
  ...(choices && { enum: choices }),
})
export const number = (description?: string): ParameterSchema => ({ type: "number", ...described(description) })
export const flag = (description?: string): ParameterSchema => ({ type: "boolean", ...described(description) })
export const list = (items: ParameterSchema, description?: string): ParameterSchema => ({
  type: "array",
  ...described(description),
  items,
})
