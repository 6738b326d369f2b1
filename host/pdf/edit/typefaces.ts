import { type PDFDocument, type PDFFont, PDFName, StandardFonts } from "@cantoo/pdf-lib"
import { textOf } from "../redact/writtenTexts.ts"
import { inTypefaces, Letters } from "./letters.ts"
import { Refusal } from "./refusal.ts"
import { type LetterKind, shippedTypefaceFor, type TypefaceFile, typefacesOfComputerFor } from "./typefaceFiles.ts"

/** A text in a typeface that has all its letters. */
export interface Typeset {
  readonly text: string
  readonly font: PDFFont
}

const { TimesRoman, TimesRomanBold, TimesRomanItalic, TimesRomanBoldItalic } = StandardFonts
const { Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique } = StandardFonts

// Each plain, bold, italic and both.
const times = [TimesRoman, TimesRomanBold, TimesRomanItalic, TimesRomanBoldItalic]
const helvetica = [Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique]

/**
 * What texts are drawn in: Helvetica, or Times among letters with serifs, which every viewer has. Where they lack letters,
 * Liberation Sans, or else typefaces of this computer: the letters that are drawn come with the file.
 */
export class Typefaces {
  readonly #document: PDFDocument
  readonly #fonts = new Map<string, PDFFont>()
  readonly #letters = new Map<string, { readonly letters: Letters; readonly font: PDFFont }>()

  constructor(document: PDFDocument) {
    this.#document = document
  }

  /** Nothing when a letter is in none of them. */
  async typeset(text: string, kind: LetterKind = {}): Promise<Typeset | undefined> {
    const index = (kind.isBold ? 1 : 0) + (kind.isItalic ? 2 : 0)
    for (const family of [...(kind.isSerif ? [times] : []), helvetica]) {
      const font = await this.#standard(family[index]!)
      const spelled = spell(text, new Set(font.getCharacterSet()))
      if (spelled !== undefined) return { text: spelled, font }
    }
    const seen = text.replace(UNSEEN, (sign) => (JOINER.test(sign) ? sign : ""))
    // Accents are joined to their letters. Chinese characters keep the form that they have in somebody's name.
    for (const spelled of [seen.replace(/\P{M}\p{M}+/gu, (letter) => letter.normalize()), seen.normalize("NFKC")]) {
      const files = typefacesWith(spelled, kind)
      if (files) return { text: spelled, font: await this.#drawn(files) }
    }
    return undefined
  }

  async #standard(name: string): Promise<PDFFont> {
    const font = this.#fonts.get(name) ?? (await this.#document.embedFont(name))
    this.#fonts.set(name, font)
    return font
  }

  async #drawn(files: readonly TypefaceFile[]): Promise<PDFFont> {
    const key = files.map(({ path, index }) => `${path} ${index}`).join()
    const known = this.#letters.get(key)
    if (known && !known.letters.isWritten) return known.font
    const letters = await Letters.of(files, textOf(this.#document.catalog.lookup(PDFName.of("Lang"))))
    this.#document.registerFontkit({ create: () => letters })
    const font = await this.#document.embedFont(new Uint8Array(), { subset: true })
    this.#letters.set(key, { letters, font })
    return font
  }
}

/** Those that a text needs, one if possible; nothing when a letter is in none. */
function typefacesWith(text: string, kind: LetterKind): TypefaceFile[] | undefined {
  const shipped = shippedTypefaceFor(kind)
  if (shipped.hasAll(text)) return [shipped]
  const all = [shipped, ...typefacesOfComputerFor(kind)]
  const whole = all.find((file) => file.hasAll(text))
  if (whole) return [whole]
  const needed = new Set(inTypefaces(text, all)?.map(({ typeface }) => typeface))
  return needed.size > 0 ? all.filter((file) => needed.has(file)) : undefined
}

export async function typesetOrRefuse(typefaces: Typefaces, wanted: string, kind?: LetterKind): Promise<Typeset> {
  const found = await typefaces.typeset(wanted, kind)
  if (found) return found
  throw new Refusal(`no typeface here has all the letters of "${wanted.slice(0, 80)}", so it can't be drawn.`)
}

/** Signs that nobody sees, but for the ends of lines. */
const UNSEEN = /(?![\n\r\t])[\p{Cc}\p{Cf}]/gu
/** In some scripts these tell how the letters beside them look. */
const JOINER = /[\u200c\u200d]/

/** The text with the letters of a typeface: accents are joined to their letters, and joined letters parted, as it has them. */
function spell(text: string, letters: ReadonlySet<number>): string | undefined {
  const has = (part: string) =>
    Array.from(part).every((letter) => letters.has(letter.codePointAt(0)!) || /\s/.test(letter))
  let spelled = ""
  for (const letter of text.normalize("NFC").replace(UNSEEN, "")) {
    const form = [letter, letter.normalize("NFKC")].find(has)
    if (form === undefined) return undefined
    spelled += /[^\S\n\r\t]/.test(form) ? " " : form
  }
  return spelled
}
