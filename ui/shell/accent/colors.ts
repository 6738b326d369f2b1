/** Red, green and blue, each a whole number from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number]

export const isHexColor = (color: string) => /^#[\da-f]{6}$/i.test(color)

/** Reads "#RRGGBB" without checking it. */
export function hexToRgb(hex: string): Rgb {
  const value = Number.parseInt(hex.replace("#", ""), 16)
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}

export function lightenAccent([red, green, blue]: Rgb): Rgb {
  const lighten = (channel: number) => Math.round(channel + (255 - channel) * 0.28)
  return [lighten(red), lighten(green), lighten(blue)]
}

/** Turns the hue and keeps saturation and lightness. */
export function rotateHue([red, green, blue]: Rgb, degrees: number): Rgb {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const max = Math.max(r, g, b)
  const range = max - Math.min(r, g, b)
  if (range === 0) return [red, green, blue]
  const lightness = max - range / 2
  const sixth = max === r ? (g - b) / range : max === g ? 2 + (b - r) / range : 4 + (r - g) / range
  const hue = (((sixth * 60 + degrees) % 360) + 360) % 360

  const channel = (offset: number) => {
    const at = (offset + hue / 30) % 12
    return Math.round(255 * (lightness - (range / 2) * Math.max(-1, Math.min(at - 3, 9 - at, 1))))
  }
  return [channel(0), channel(8), channel(4)]
}

/** The colour on the way from one accent to the next; `progress` goes from 0 to 1, slow at both ends. */
export function blendAccents(from: Rgb, to: Rgb, progress: number): Rgb {
  const fraction = progress < 0.5 ? 4 * progress ** 3 : 1 - (-2 * progress + 2) ** 3 / 2
  const blend = (start: number, end: number) => Math.round(start + (end - start) * fraction)
  return [blend(from[0], to[0]), blend(from[1], to[1]), blend(from[2], to[2])]
}
