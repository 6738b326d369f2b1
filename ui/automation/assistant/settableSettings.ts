import type { Settings } from "../../../common/records/settings.ts"
import { knownTimeZone } from "../../../common/timeZone.ts"

/** The settings that the Assistant may read and change. */
export const SETTABLE_SETTINGS = [
  "reduceMotion",
  "showThinking",
  "compactToolSteps",
  "sendOnEnter",
  "fontScale",
  "memoryEnabled",
  "memoryAutoCapture",
  "memoryRecallBudget",
  "modelFailover",
  "broadcastConfirm",
  "automationTimezone",
  "accent",
  "preferredName",
  "promptSuggestContext",
  "promptSuggestTools",
  "showGenerationSpeed",
  "showCollabCursors",
  "syncChats",
] as const satisfies readonly (keyof Settings)[]

export type SettableSetting = (typeof SETTABLE_SETTINGS)[number]

/** Those that are on or off, also while nobody has set them. */
const switches: ReadonlySet<SettableSetting> = new Set([
  "reduceMotion",
  "showThinking",
  "compactToolSteps",
  "sendOnEnter",
  "memoryEnabled",
  "memoryAutoCapture",
  "modelFailover",
  "promptSuggestContext",
  "promptSuggestTools",
  "showGenerationSpeed",
  "showCollabCursors",
  "syncChats",
])

const offWords = new Set(["", "0", "false", "no", "off", "null"])

/** The value as the setting keeps it. Models write "false" and "1.2" as text now and then. */
export function settingValue(setting: SettableSetting, value: unknown): unknown {
  if (switches.has(setting))
    return !offWords.has(
      String(value ?? "")
        .trim()
        .toLowerCase(),
    )
  if (setting === "fontScale" || setting === "memoryRecallBudget") {
    const number = typeof value === "string" && !value.trim() ? Number.NaN : Number(value)
    if (!Number.isFinite(number)) throw new Error(`"${setting}" needs a number.`)
    // A scale beyond these would leave nobody able to change it back.
    return setting === "fontScale" ? Math.min(1.4, Math.max(0.8, number)) : number
  }
  if (setting === "broadcastConfirm" && !["immediate", "multi", "always"].includes(String(value))) {
    throw new Error(`"broadcastConfirm" is one of immediate, multi, always.`)
  }
  const text = String(value ?? "")
  if (setting === "automationTimezone" && text && !knownTimeZone(text)) {
    throw new Error(
      `"${text}" is not a time zone. Use a name such as "America/Los_Angeles", or "" for this computer's.`,
    )
  }
  return text
}
