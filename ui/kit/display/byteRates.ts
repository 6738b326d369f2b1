const KILO = 1024
const MEGA = KILO ** 2
const GIGA = KILO ** 3

export function formatGigabytes(bytes: number): string {
  return `${(bytes / GIGA).toFixed(1)} GB`
}

/** "" when nothing moves. */
export function formatMegabytesPerSecond(bytesPerSecond: number): string {
  return bytesPerSecond > 0 ? `${(bytesPerSecond / MEGA).toFixed(1)} MB/s` : ""
}

/** "" when nothing moves. */
export function formatSpeed(bytesPerSecond: number | undefined): string {
  if (!bytesPerSecond || bytesPerSecond <= 0) return ""
  return bytesPerSecond >= MEGA ? formatMegabytesPerSecond(bytesPerSecond) : `${Math.round(bytesPerSecond / KILO)} KB/s`
}
