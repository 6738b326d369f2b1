import { ownEntries, recordFrom } from "./members.ts"
import { ScriptFunction } from "./scriptFunction.ts"
import { ScriptScope } from "./scriptScope.ts"
import { refuseLength } from "./sizes.ts"

/** Placeholders for what has to wait: the interpreter knows them by identity and runs them itself. */
export const sleep = () => undefined
export const parallel = () => undefined

/** What a script can make with `new`. */
export const scriptConstructors: Readonly<Record<string, new (...args: never[]) => unknown>> = {
  Error,
  TypeError,
  RangeError,
  RegExp,
  Map,
  Set,
  Date,
}

const isData = (value: unknown): value is object =>
  typeof value === "object" && value !== null && !(value instanceof ScriptFunction)

// The page's own `Math`, `JSON`, `Object` and `Array` would be the script's to change, so it gets frozen copies.

const scriptObject = Object.freeze({
  keys: (value: unknown) => ownEntries(value ?? {}).map(([key]) => key),
  values: (value: unknown) => ownEntries(value ?? {}).map(([, field]) => field),
  entries: (value: unknown) => ownEntries(value ?? {}),
  assign(target: unknown, ...sources: readonly unknown[]) {
    if (!isData(target)) throw new TypeError("Object.assign() needs a record to write to")
    return Object.assign(target, ...sources.map((source) => recordFrom(ownEntries(source))))
  },
  fromEntries: (entries: Iterable<readonly [unknown, unknown]>) => recordFrom(entries),
  freeze: (value: unknown) => (isData(value) ? Object.freeze(value) : value),
})

const scriptArray = Object.freeze({
  isArray: (value: unknown) => Array.isArray(value),
  from(value: unknown) {
    refuseLength(Number((value as { length?: unknown } | null | undefined)?.length ?? 0))
    return Array.from(value as ArrayLike<unknown>)
  },
  of: (...items: readonly unknown[]) => items,
})

const scriptJson = Object.freeze({
  parse: (text: unknown) => JSON.parse(String(text)),
  stringify: (value: unknown, _ignored?: unknown, indent?: string | number) => JSON.stringify(value, null, indent),
})

const scriptMath = Object.freeze(
  Object.fromEntries(
    Object.getOwnPropertyNames(Math).map((name) => [name, (Math as unknown as Record<string, unknown>)[name]]),
  ),
)

/** The outermost scope: everything that a script finds there before its first line. */
export function buildGlobals(toolNames: readonly string[], log: (...values: readonly unknown[]) => void): ScriptScope {
  const globals = new ScriptScope()
  const values: Readonly<Record<string, unknown>> = {
    tools: Object.freeze(recordFrom(toolNames.map((name) => [name, Object.freeze({ __pmrTool: name })]))),
    log,
    console: Object.freeze({ log, warn: log, error: log, info: log }),
    JSON: scriptJson,
    Object: scriptObject,
    Array: scriptArray,
    Math: scriptMath,
    Number,
    String,
    Boolean,
    parseInt: (text: string, radix?: number) => Number.parseInt(text, radix),
    parseFloat: Number.parseFloat,
    isNaN: (value: unknown) => Number.isNaN(Number(value)),
    isFinite: (value: unknown) => Number.isFinite(Number(value)),
    encodeURIComponent,
    decodeURIComponent,
    Infinity: Number.POSITIVE_INFINITY,
    NaN: Number.NaN,
    undefined: undefined,
    ...scriptConstructors,
    sleep,
    parallel,
  }
  for (const [name, value] of Object.entries(values)) globals.declare(name, value, true)
  return globals
}
