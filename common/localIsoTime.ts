/** As the clocks of this computer show it, with how far they are from UTC: "2026-03-02T09:00:00+01:00". */
export function localIsoTime(time: number): string {
  const aheadMin = -new Date(time).getTimezoneOffset()
  const shown = new Date(time + aheadMin * 60_000).toISOString().slice(0, 19)
  const [hours, minutes] = [Math.abs(aheadMin) / 60, Math.abs(aheadMin) % 60].map((part) =>
    String(Math.floor(part)).padStart(2, "0"),
  )
  return `${shown}${aheadMin < 0 ? "-" : "+"}${hours}:${minutes}`
}

/** The same in short: "2026-03-02 09:00". */
export const localMinute = (time: number): string => localIsoTime(time).slice(0, 16).replace("T", " ")
