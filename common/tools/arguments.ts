import { asText, isRecord, type JsonRecord, parseJson, recordOf } from "../json.ts"
import type { ToolSchema } from "../records/models.ts"
import type { Parameter } from "./schema.ts"

/**
 * Reads the arguments of a call as its schema describes them. What cannot be understood or is missing throws one
 * sentence that names it.
 */
export function readArguments(schema: ToolSchema, args: JsonRecord): JsonRecord {
  const read = readGiven(schema, args)
  const { name, parameters } = schema.function
  refuseMissing(parameters as unknown as Parameter, read, name, "")
  return read
}

/** The same for tools that say in their own words what is missing. */
export function readGiven(schema: ToolSchema, args: JsonRecord): JsonRecord {
  const { name, parameters } = schema.function
  const parameter = parameters as unknown as Parameter
  return readRecord(parameter, recordOf(asDescribed(parameter, args)), name, "")
}

function refuseMissing(parameter: Parameter, given: unknown, tool: string, place: string): void {
  const { items = {}, properties = {}, required = [] } = parameter
  if (Array.isArray(given)) {
    for (const [index, item] of given.entries()) refuseMissing(items, item, tool, `${place}[${index}]`)
    return
  }
  for (const [name, field] of Object.entries(isRecord(given) ? properties : {})) {
    const value = recordOf(given)[name]
    const path = place ? `${place}.${name}` : name
    const isMissing = value === undefined || (value === "" && field.minLength !== 0)
    if (isMissing && required.includes(name)) throw new Error(`${tool} needs \`${path}\`.`)
    refuseMissing(field, value, tool, path)
  }
}

/**
 * The same arguments in the form that their schema gives them. Models write them nearly so: "In Progress" for
 * "in_progress", a list or an object as text, one name for a list of one.
 */
export function asDescribed(parameter: Parameter, given: unknown): unknown {
  const { type, enum: words, items = {}, properties = {} } = parameter
  if (typeof given === "string" && words && !words.includes(given)) {
    return words.find((word) => lettersOf(word) === lettersOf(given)) ?? given
  }
  const value = type === "array" || type === "object" ? fromText(given) : given
  if (type === "array") {
    const list = Array.isArray(value) ? value : listIn(items, value)
    return list?.map((item) => asDescribed(items, item)) ?? value
  }
  if (type !== "object" || !isRecord(value)) return value
  const read = ([name, field]: readonly [string, unknown]) =>
    [name, Object.hasOwn(properties, name) ? asDescribed(properties[name]!, field) : field] as const
  return Object.fromEntries(Object.entries(value).map(read))
}

const lettersOf = (word: string) => word.toLowerCase().replace(/[\s_-]/g, "")

function fromText(given: unknown): unknown {
  const parsed = typeof given === "string" ? parseJson(given) : null
  return isRecord(parsed) || Array.isArray(parsed) ? parsed : given
}

/**
 * Numbers and known words hold no commas. In another text with commas and the like there may be several. One record may
 * be a part of the list that is there.
 */
function listIn({ type, enum: words }: Parameter, given: unknown): readonly unknown[] | undefined {
  const text = asText(given)
  if (text && (words || type === "number")) return text.split(",")
  return type !== "object" && /^[^,;|\n\t]+$/.test(text) ? [given] : undefined
}

const yes = ["true", "yes", "on", "1"]
const no = ["false", "no", "off", "0"]

/** Nothing for what is neither. */
export function yesOrNo(given: unknown): boolean | undefined {
  const word = asText(given).trim().toLowerCase()
  return yes.includes(word) || (no.includes(word) ? false : undefined)
}

function readRecord(parameter: Parameter, value: JsonRecord, tool: string, prefix: string): JsonRecord {
  const read: Record<string, unknown> = { ...value }
  for (const [name, field] of Object.entries(parameter.properties ?? {})) {
    const given = value[name]
    // Some models fill in all fields: an empty text is as left out, except where it can be meant.
    const isLeftOut = given === undefined || given === null || (given === "" && field.type && field.minLength !== 0)
    if (isLeftOut) delete read[name]
    else read[name] = readValue(field, given, tool, `${prefix}${name}`)
  }
  return read
}

function readValue(parameter: Parameter, given: unknown, tool: string, name: string): unknown {
  const wrong = (kind: string) => new Error(`${tool} needs \`${name}\` as ${kind}.`)
  switch (parameter.type) {
    case "string":
      if (typeof given === "object") throw wrong("text")
      return String(given)
    case "integer":
    case "number": {
      const number = typeof given === "string" && given.trim() === "" ? Number.NaN : Number(given)
      if (typeof given === "object" || !Number.isFinite(number)) throw wrong("a number")
      return number
    }
    case "boolean": {
      const isOn = yesOrNo(given)
      if (isOn === undefined) throw wrong("true or false")
      return isOn
    }
    case "array":
      if (!Array.isArray(given)) throw wrong("a list")
      return given.map((item, index) =>
        parameter.items ? readValue(parameter.items, item, tool, `${name}[${index}]`) : item,
      )
    case "object":
      if (!isRecord(given)) throw wrong("an object")
      return readRecord(parameter, given, tool, `${name}.`)
    case undefined:
      return given
  }
}
