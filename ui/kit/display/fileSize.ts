const KILO = 1024
const MEGA = KILO ** 2

/** "" for an empty file and for one whose size is not known. */
export function formatFileSize(bytes: number | undefined): string {
  if (!bytes || bytes <= 0) return ""
  if (bytes >= MEGA) return `${(bytes / MEGA).toFixed(1)} MB`
  return `${Math.max(1, Math.round(bytes / KILO))} KB`
}
