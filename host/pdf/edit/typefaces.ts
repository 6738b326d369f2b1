import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import { type PDFDocument, type PDFFont, StandardFonts } from "@cantoo/pdf-lib"
import { trueType } from "./trueType.ts"

/** A text in a typeface that has all its letters. */
export interface Typeset {
  readonly text: string
  readonly font: PDFFont
}

/**
 * What texts are drawn in: Helvetica, or Times among letters with serifs, which every viewer has. Where they lack letters,
 * Liberation Sans: that has the letters of all European languages, but comes with the file.
 */
export class Typefaces {
  readonly #document: PDFDocument
  readonly #fonts: (PDFFont | undefined)[] = []

  constructor(document: PDFDocument) {
    this.#document = document
  }

  /** Nothing when a letter is in neither of them. */
  async typeset(text: string, isSerif = false): Promise<Typeset | undefined> {
    for (const [index, load] of [this.#times, this.#helvetica, this.#liberation].entries()) {
      if (load === this.#times && !isSerif) continue
      this.#fonts[index] ??= await load.call(this)
      const font = this.#fonts[index]!
      const spelled = spell(text, new Set(font.getCharacterSet()))
      if (spelled !== undefined) return { text: spelled, font }
    }
    return undefined
  }

  #times(): Promise<PDFFont> {
    return this.#document.embedFont(StandardFonts.TimesRoman)
  }

  #helvetica(): Promise<PDFFont> {
    return this.#document.embedFont(StandardFonts.Helvetica)
  }

  #liberation(): Promise<PDFFont> {
    const file = createRequire(import.meta.url).resolve("pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf")
    this.#document.registerFontkit(trueType)
    return this.#document.embedFont(readFileSync(file))
  }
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
