import { readFileSync } from "node:fs"
import type { PDFDocument } from "@cantoo/pdf-lib"
import type { Font as Shaper } from "harfbuzzjs"
import { isRightToLeft } from "../../../common/textDirection.ts"
import { piecesOf } from "../text/lineReading.ts"
import type { TypefaceFile } from "./typefaceFiles.ts"
import { type DrawnLetter, type Step, writeTypeface } from "./writtenTypeface.ts"

type Fontkit = Parameters<PDFDocument["registerFontkit"]>[0]
type Font = Exclude<Awaited<ReturnType<Fontkit["create"]>>, { fonts: unknown } | null>
type Glyph = NonNullable<ReturnType<Font["glyphForCodePoint"]>>

/** One or several letters that are joined to each other, as they are drawn. */
interface Letter extends Glyph, DrawnLetter {}

/** Those of Chinese and Japanese take a quarter of a second to read. */
const shapers = new Map<TypefaceFile, Shaper>()

const LEFT_TO_RIGHT = 4
const RIGHT_TO_LEFT = 5
const POSTSCRIPT_NAME = 6

/**
 * The letters of some typefaces as one that a document takes over: only those that are drawn, each with what it says. They
 * are joined, and marks set on them, as their scripts want it.
 */
export class Letters implements Font {
  readonly postscriptName: string
  readonly unitsPerEm = 1000
  // In whichever letters a text is written, it stands as high as in Helvetica. Marks below need more room than there.
  readonly ascent = 718
  readonly descent = -400
  readonly capHeight = 718
  readonly xHeight = 523
  readonly bbox = { minX: -500, minY: -500, maxX: 1500, maxY: 1200, width: 2000, height: 1700 }
  readonly italicAngle = 0
  readonly characterSet: number[] = []
  /** A document that has been saved takes no more letters. */
  isWritten = false
  readonly #harfbuzz: typeof import("harfbuzzjs")
  readonly #language: string | undefined
  readonly #files: readonly TypefaceFile[]
  readonly #letters = new Map<string, Letter>()
  readonly #lines = new Map<string, Letter[]>()

  private constructor(harfbuzz: typeof import("harfbuzzjs"), files: readonly TypefaceFile[], language?: string) {
    this.#harfbuzz = harfbuzz
    this.#language = language
    this.#files = files
    this.postscriptName = this.#shaperOf(files[0]!).face.getName(POSTSCRIPT_NAME, "en") || "Letters"
  }

  #shaperOf(file: TypefaceFile): Shaper {
    const { Blob, Face, Font } = this.#harfbuzz
    const shaper = shapers.get(file) ?? new Font(new Face(new Blob(readFileSync(file.path)), file.index))
    shaper.setScale(this.unitsPerEm, this.unitsPerEm)
    shapers.set(file, shaper)
    return shaper
  }

  static async of(files: readonly TypefaceFile[], language?: string): Promise<Letters> {
    return new Letters(await import("harfbuzzjs"), files, language)
  }

  /** The letters of a line, from left to right. */
  layout(line: string): { glyphs: Letter[] } {
    const known = this.#lines.get(line)
    if (known) return { glyphs: known }
    const glyphs = piecesOf(line, isRightToLeft(line)).flatMap(({ from, to, isBackwards }) => {
      const words = inTypefaces(line.slice(from, to), this.#files)!.map((part) =>
        this.#join(part.text, part.typeface, isBackwards),
      )
      return (isBackwards ? words.reverse() : words).flat()
    })
    this.#lines.set(line, glyphs)
    return { glyphs }
  }

  #join(text: string, typeface: TypefaceFile, isBackwards: boolean): Letter[] {
    const shaper = this.#shaperOf(typeface)
    const buffer = new this.#harfbuzz.Buffer()
    buffer.addText(text)
    buffer.guessSegmentProperties()
    buffer.setDirection(isBackwards ? RIGHT_TO_LEFT : LEFT_TO_RIGHT)
    if (this.#language) buffer.setLanguage(this.#language)
    this.#harfbuzz.shape(shaper, buffer)
    const drawn = buffer.getGlyphInfos()
    const places = buffer.getGlyphPositions()
    const starts = [...new Set(drawn.map(({ cluster }) => cluster)), text.length].sort((a, b) => a - b)
    const letters: Letter[] = []
    for (let at = 0; at < drawn.length; ) {
      const { cluster } = drawn[at]!
      const says = text.slice(cluster, starts[starts.indexOf(cluster) + 1])
      const outline: Step[] = []
      let width = 0
      for (; drawn[at]?.cluster === cluster; at++) {
        const { xAdvance, xOffset, yOffset } = places[at]!
        for (const { type, values } of shaper.glyphToJson(drawn[at]!.codepoint))
          outline.push({ type, values: values.map((value, i) => value + (i % 2 === 0 ? width + xOffset : yOffset)) })
        width += xAdvance
      }
      letters.push(this.#numbered(says, width, outline))
    }
    return letters
  }

  /** Letters that look alike and say the same are one. */
  #numbered(says: string, width: number, outline: readonly Step[]): Letter {
    const key = JSON.stringify([says, width, outline])
    const codePoints = Array.from(says, (letter) => letter.codePointAt(0)!)
    const letter = this.#letters.get(key) ?? { id: this.#letters.size, codePoints, advanceWidth: width, width, outline }
    this.#letters.set(key, letter)
    return letter
  }

  glyphForCodePoint(): null {
    return null
  }

  createSubset(): ReturnType<Font["createSubset"]> & { readonly cff: boolean } {
    const written: Letter[] = []
    return {
      cff: true,
      includeGlyph: (letter) => {
        const at = written.indexOf(letter as Letter)
        return at >= 0 ? at + 1 : written.push(letter as Letter)
      },
      encode: () => {
        this.isWritten = true
        return writeTypeface(this.postscriptName, written)
      },
    }
  }
}

interface Part {
  readonly text: string
  readonly typeface: TypefaceFile
}

/** A text in the first typeface that has each of its words, or at least their letters. Nothing when one is in none of them. */
export function inTypefaces(text: string, typefaces: readonly TypefaceFile[]): Part[] | undefined {
  const parts: Part[] = []
  for (const word of text.split(/(?<=\s)/)) {
    const isWhole = typefaces.some((typeface) => typeface.hasAll(word))
    for (const piece of isWhole ? [word] : word.match(/.[\p{M}\u200c\u200d]*/gsu)!) {
      const typeface = typefaces.find((one) => one.hasAll(piece))
      if (!typeface) return undefined
      const last = parts.at(-1)
      if (last?.typeface === typeface) parts[parts.length - 1] = { text: last.text + piece, typeface }
      else parts.push({ text: piece, typeface })
    }
  }
  return parts
}
