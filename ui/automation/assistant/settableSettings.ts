import { asText } from "../../../common/json.ts"
import type { Settings } from "../../../common/records/settings.ts"
import { knownTimeZone } from "../../../common/timeZone.ts"
import { yesOrNo } from "../../../common/tools/arguments.ts"

/** The settings that the Assistant may read and change. A switch is on or off, also while nobody has set it. */
const kinds = {
  reduceMotion: "switch",
  showThinking: "switch",
  compactToolSteps: "switch",
  sendOnEnter: "switch",
  fontScale: "number",
  memoryEnabled: "switch",
  memoryAutoCapture: "switch",
  memoryRecallBudget: "number",
  modelFailover: "switch",
  broadcastConfirm: "text",
  automationTimezone: "text",
  accent: "text",
  preferredName: "text",
  promptSuggestContext: "switch",
  promptSuggestTools: "switch",
  showGenerationSpeed: "switch",
  showCollabCursors: "switch",
  syncChats: "switch",
} as const satisfies { readonly [Name in keyof Settings]?: KindOf<NonNullable<Settings[Name]>> } & {
  readonly [Name in Exclude<Switch, NotAsked>]: "switch"
}

type Switch = { [Name in keyof Settings]-?: NonNullable<Settings[Name]> extends boolean ? Name : never }[keyof Settings]

/** Chosen at the sign-in, or noted by the application itself. */
type NotAsked =
  "keepSignedIn" | "accentUserSet" | "accentMigrated" | "introSeen" | "welcomeSeen" | "assistantsSetupSeen"

type KindOf<Value> = Value extends boolean
  ? "switch"
  : Value extends number
    ? "number"
    : Value extends string
      ? "text"
      : never

type SettableSetting = keyof typeof kinds
// The keys of the table above are its own.
export const SETTABLE_SETTINGS = Object.keys(kinds) as SettableSetting[]

const hints: { readonly [Name in SettableSetting]?: string } = {
  fontScale: "0.8-1.4",
  broadcastConfirm: '"immediate"|"multi"|"always"',
  accent: "a hex color",
}

/** As the model is told of them. */
export const settableKeys = SETTABLE_SETTINGS.map((name) => (hints[name] ? `${name} (${hints[name]})` : name)).join(
  ", ",
)

/** The value as the setting keeps it. Models write "false" and "1.2" as text now and then. */
export function settingValue(setting: SettableSetting, value: unknown): unknown {
  if (kinds[setting] === "switch") {
    const isOn = asText(value).trim() === "" ? false : yesOrNo(value)
    if (isOn === undefined) throw new Error(`"${setting}" is true or false (got "${asText(value)}").`)
    return isOn
  }
  if (kinds[setting] === "number") {
    const number = typeof value === "string" && !value.trim() ? Number.NaN : Number(value)
    if (!Number.isFinite(number)) throw new Error(`"${setting}" needs a number.`)
    // A scale beyond these would leave nobody able to change it back.
    return setting === "fontScale" ? Math.min(1.4, Math.max(0.8, number)) : number
  }
  if (setting === "broadcastConfirm" && !["immediate", "multi", "always"].includes(String(value))) {
    throw new Error(`"broadcastConfirm" is one of immediate, multi, always.`)
  }
  const text = String(value ?? "")
  if (setting === "accent" && !/^#[\da-f]{6}$/i.test(text)) {
    throw new Error(`"accent" is a hex color such as "#2a9d8f" (got "${text}").`)
  }
  if (setting === "automationTimezone" && text && !knownTimeZone(text)) {
    throw new Error(
      `"${text}" is not a time zone. Use a name such as "America/Los_Angeles", or "" for this computer's.`,
    )
  }
  return text
}
