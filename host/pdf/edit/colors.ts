/** Red, green and blue from 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number]

const grey: Color = [0.72, 0.72, 0.72]

const COLORS: Readonly<Record<string, Color>> = {
  yellow: [1, 0.92, 0.23],
  green: [0.42, 0.89, 0.44],
  blue: [0.42, 0.72, 1],
  pink: [1, 0.55, 0.78],
  orange: [1, 0.68, 0.26],
  red: [1, 0.36, 0.36],
  purple: [0.76, 0.6, 1],
  grey,
  gray: grey,
  black: [0, 0, 0],
  white: [1, 1, 1],
}

/** A colour by its name or as six hexadecimal digits. */
export function toColor(value: string | undefined, otherwise: keyof typeof COLORS): Color {
  const name = (value || otherwise).trim().toLowerCase()
  if (Object.hasOwn(COLORS, name)) return COLORS[name]!
  const digits = /^#?([0-9a-f]{6})$/.exec(name)?.[1]
  if (digits) return [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255) as unknown as Color
  throw new Error(
    `"${value}" is not a colour I know. Use a name (yellow, green, blue, pink, orange, red, purple, grey) or a hex value like #ffcc00.`,
  )
}
