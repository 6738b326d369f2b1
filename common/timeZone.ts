/** The zone's name as the system writes it; nothing for a name that it does not know, such as "Pacific Time". */
export function knownTimeZone(name: string | undefined): string | undefined {
  if (!name) return undefined
  try {
    return new Intl.DateTimeFormat("en", { timeZone: name }).resolvedOptions().timeZone
  } catch {
    return undefined
  }
}
