import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib"
import type { Measure } from "./findOnPage.ts"

/** What the built-in font has no glyph for, as it is written instead. */
const FOLD: Readonly<Record<string, string>> = {
  "\u2018": "'",
  "\u2019": "'",
  "\u201a": "'",
  "\u201c": '"',
  "\u201d": '"',
  "\u201e": '"',
  "\u2013": "-",
  "\u2014": "-",
  "\u2212": "-",
  "\u2026": "...",
  "\u00a0": " ",
  "\u2022": "-",
  "\u2039": "<",
  "\u203a": ">",
  "\u00ab": "<<",
  "\u00bb": ">>",
  "\u2122": "(TM)",
}

export function asciiFold(text: string): { text: string; changed: boolean } {
  let folded = ""
  for (const character of text) folded += FOLD[character] ?? (character > "\u00ff" ? "?" : character)
  return { text: folded, changed: folded !== text }
}

let measuring: Promise<Measure> | undefined

/** Measures texts in Helvetica at size 1000. */
export function metrics(): Promise<Measure> {
  measuring ??= load()
  return measuring
}

async function load(): Promise<Measure> {
  const font = await (await PDFDocument.create()).embedFont(StandardFonts.Helvetica)
  return (text) => {
    try {
      return font.widthOfTextAtSize(asciiFold(text).text, 1000)
    } catch {
      return text.length
    }
  }
}
