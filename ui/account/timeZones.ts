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

/** What leaving the choice to this computer means. */
export const DETECTED_TIME_ZONE: string = attemptOr("UTC", () => Intl.DateTimeFormat().resolvedOptions().timeZone)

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
