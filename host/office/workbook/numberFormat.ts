/** What a number format says beside its places for digits: words in quotes, signs, room for them, colours and conditions. */
const ASIDE = /"[^"]*"|[\\_*].|\[[^\]]*\]/g

/** Whether it shows a number as a day or a time. Beside places for digits, such letters are a currency: "CHF #,##0". */
export function isDateFormat(format: string): boolean {
  const code = format.replace(ASIDE, "").replace(/(?<=s)\.0+/gi, "")
  return /[ymdhs]|a{3}/i.test(code) && !/[#0?]/.test(code)
}

/**
 * As a file needs it: "CHF #,##0.00" has its letters in quotes there, and programs drop it otherwise. The dot of "Fr." and
 * the signs of "US$" and "€/h" belong to them.
 */
export function storedFormat(format: string): string {
  if (isDateFormat(format) || !/[#0?]/.test(format)) return format
  return format.replace(
    /("[^"]*"|[\\_*].|\[[^\]]*\]|E[+-]|General)|[\p{Sc}/]*(?:\p{L}+[./]?)+\p{Sc}?/gu,
    (letters, kept?: string) => (kept === undefined ? `"${letters}"` : kept),
  )
}

export interface Unit {
  /** Such a number is stored as its hundredth part. */
  readonly isPercent: boolean
  readonly before: string
  readonly after: string
}

export const NO_UNIT: Unit = { isPercent: false, before: "", after: "" }

const PLACE = "\0"

/** What a format shows beside a number, such as "$", " kg" or " Mio. €". */
export function unitOf(format: string): Unit {
  const [code = ""] = format.split(";")
  const shown = code.replace(
    /"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|([#0?]|General)|\[[^\]]*\]|[_*].|E[+-]/g,
    (_, quoted?: string, sign?: string, currency?: string, place?: string) =>
      place ? PLACE : (quoted ?? sign ?? currency ?? " "),
  )
  const [first, last] = [shown.indexOf(PLACE), shown.lastIndexOf(PLACE)]
  if (first < 0) return NO_UNIT
  // Shown in thousands or millions, "T€" and "Mio." would be of another number, and only the currency is of both.
  const isScaled = /\0,+(?![\0,])/.test(shown)
  const wordsIn = (text: string) =>
    isScaled
      ? (/ ?\p{Sc}/u.exec(text)?.[0] ?? "")
      : text.replace(/[()+▲▼]|(?<![\p{L}\d])-(?!\p{L})|^[.,]+/gu, "").replace(/\s+/g, " ")
  const before = wordsIn(shown.slice(0, first)).trimStart()
  return {
    isPercent: code.replace(ASIDE, "").includes("%"),
    before: before.replace(/(?<=\p{Sc}) $/u, ""),
    after: wordsIn(shown.slice(last + 1)).trimEnd(),
  }
}
