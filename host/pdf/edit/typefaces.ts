import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import { type PDFDocument, type PDFFont, StandardFonts } from "@cantoo/pdf-lib"
import { Refusal } from "./refusal.ts"
import { trueType } from "./trueType.ts"

/** A text in a typeface that has all its letters. */
export interface Typeset {
  readonly text: string
  readonly font: PDFFont
}

/** How letters look, whatever their typeface is. */
export interface LetterKind {
  readonly isSerif?: boolean
  readonly isBold?: boolean
  readonly isItalic?: boolean
}

const { TimesRoman, TimesRomanBold, TimesRomanItalic, TimesRomanBoldItalic } = StandardFonts
const { Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique } = StandardFonts

// Each plain, bold, italic and both.
const times = [TimesRoman, TimesRomanBold, TimesRomanItalic, TimesRomanBoldItalic]
const helvetica = [Helvetica, HelveticaBold, HelveticaOblique, HelveticaBoldOblique]
const liberation = ["Regular", "Bold", "Italic", "BoldItalic"].map((kind) => `LiberationSans-${kind}`)

/**
 * What texts are drawn in: Helvetica, or Times among letters with serifs, which every viewer has. Where they lack letters,
 * Liberation Sans: that has the letters of all European languages, but comes with the file.
 */
export class Typefaces {
  readonly #document: PDFDocument
  readonly #fonts = new Map<string, PDFFont>()

  constructor(document: PDFDocument) {
    this.#document = document
  }

  /** Nothing when a letter is in neither of them. */
  async typeset(text: string, { isSerif, isBold, isItalic }: LetterKind = {}): Promise<Typeset | undefined> {
    const kind = (isBold ? 1 : 0) + (isItalic ? 2 : 0)
    for (const family of [...(isSerif ? [times] : []), helvetica, liberation]) {
      const font = await this.#load(family[kind]!)
      const spelled = spell(text, new Set(font.getCharacterSet()))
      if (spelled !== undefined) return { text: spelled, font }
    }
    return undefined
  }

  async #load(name: string): Promise<PDFFont> {
    const known = this.#fonts.get(name)
    if (known) return known
    const font = await this.#document.embedFont(liberation.includes(name) ? this.#read(name) : name)
    this.#fonts.set(name, font)
    return font
  }

  #read(name: string): Buffer {
    this.#document.registerFontkit(trueType)
    return readFileSync(createRequire(import.meta.url).resolve(`pdfjs-dist/standard_fonts/${name}.ttf`))
  }
}

export async function typesetOrRefuse(typefaces: Typefaces, wanted: string, kind?: LetterKind): Promise<Typeset> {
  const found = await typefaces.typeset(wanted, kind)
  if (found) return found
  throw new Refusal(`no typeface here has all the letters of "${wanted.slice(0, 80)}", so it can't be drawn.`)
}

/** Signs that nobody sees, but for the ends of lines. */
const UNSEEN = /(?![\n\r\t])[\p{Cc}\p{Cf}]/gu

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
