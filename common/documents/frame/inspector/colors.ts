/** The reader's accent, as "r, g, b"; filled in when the script is put into a document. */
const ACCENT = "%ACCENT%"

export const glide = "cubic-bezier(.22,1,.36,1)"

export const accent = (alpha?: number): string => (alpha === undefined ? `rgb(${ACCENT})` : `rgba(${ACCENT},${alpha})`)

/** A colour such as "#34d399" made translucent; any other becomes the accent. */
export function tint(color: string, alpha: number): string {
  const [, digits] = /^#?([\da-f]{6})$/i.exec(color) ?? []
  if (!digits) return accent(alpha)
  const channels = [0, 2, 4].map((start) => Number.parseInt(digits.slice(start, start + 2), 16))
  return `rgba(${channels.join(",")},${alpha})`
}
