import type { Settings } from "../../common/records/settings.ts"
import { knownTimeZone } from "../../common/timeZone.ts"

const FALLBACK_TIME_ZONES: readonly string[] = [
  "UTC",
  "America/New_York",
  "America/Chicago",
  "America/Denver",
  "America/Los_Angeles",
  "America/Sao_Paulo",
  "Europe/London",
  "Europe/Paris",
  "Europe/Berlin",
  "Europe/Moscow",
  "Asia/Dubai",
  "Asia/Kolkata",
  "Asia/Singapore",
  "Asia/Shanghai",
  "Asia/Tokyo",
  "Australia/Sydney",
]

/** What leaving the choice to this computer means. It changes on a journey. */
export const detectedTimeZone = (): string => attemptOr("UTC", () => Intl.DateTimeFormat().resolvedOptions().timeZone)

/** Whose clocks scheduled automations go by. */
export const automationTimeZone = ({ automationTimezone: zone }: Pick<Settings, "automationTimezone">): string =>
  zone && knownTimeZone(zone) ? zone : detectedTimeZone()

export function listTimeZones(): readonly string[] {
  const known = attemptOr<readonly string[]>([], () => Intl.supportedValuesOf("timeZone"))
  return known.length > 0 ? known : FALLBACK_TIME_ZONES
}

export const timeZoneLabel = (id: string): string => id.replaceAll("_", " ")

function attemptOr<Value>(otherwise: Value, read: () => Value): Value {
  try {
    return read() || otherwise
  } catch {
    return otherwise
  }
}
