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

const CURRENCY = /^(?:[A-Z]{0,2}\p{Sc}|[A-Z]{3}|kr|zł|Kč|Ft|Fr|lei|Rp|грн|лв|руб)$/u

export interface Currency {
  readonly before: string
  readonly after: string
}

/** The currency that a format shows beside a number, and where. */
export function currencyOf(format: string): Currency {
  const [code = ""] = format.split(";")
  const shown = code.replace(/\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|[_*]./g, " $1 ")
  const place = shown.search(/[#0?]/)
  // Shown in thousands or millions, "T€" and "Mio" would be of another number.
  const isWhole = !/[#0?],+(?![#0?,])/.test(shown)
  const found = [...shown.matchAll(/[^\s"\\#0?.,()+-]+/g)].find(([word]) =>
    (isWhole ? CURRENCY : /^\p{Sc}$/u).test(word),
  )
  if (!found || place < 0) return { before: "", after: "" }
  const [word] = found
  if (found.index > place) return { before: "", after: ` ${word}` }
  return { before: /\p{L}$/u.test(word) ? `${word} ` : word, after: "" }
}
