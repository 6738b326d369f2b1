import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib"
import type { Measure } from "./findOnPage.ts"

let measuring: Promise<Measure> | undefined

/** Measures texts in Helvetica at size 1000. */
export function metrics(): Promise<Measure> {
  measuring ??= load()
  return measuring
}

/** Stands for letters that the typeface lacks. */
const AVERAGE = "n"

async function load(): Promise<Measure> {
  const font = await (await PDFDocument.create()).embedFont(StandardFonts.Helvetica)
  const letters = new Set(font.getCharacterSet())
  return (text) => {
    const drawable = Array.from(text, (letter) => (letters.has(letter.codePointAt(0)!) ? letter : AVERAGE)).join("")
    return font.widthOfTextAtSize(drawable, 1000)
  }
}
