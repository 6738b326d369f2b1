import type { PDFDocument } from "@cantoo/pdf-lib"

type Fontkit = Parameters<PDFDocument["registerFontkit"]>[0]
type Font = Exclude<Awaited<ReturnType<Fontkit["create"]>>, { fonts: unknown } | null>
type Glyph = NonNullable<ReturnType<Font["glyphForCodePoint"]>>

/** What embedding a TrueType typeface asks of it. Its letters stand side by side: they are neither joined nor moved. */
export const trueType: Fontkit = { create: (bytes) => new TrueTypeFont(bytes) }

class TrueTypeFont implements Font {
  readonly postscriptName = "LiberationSans"
  readonly italicAngle = 0
  readonly unitsPerEm: number
  readonly ascent: number
  readonly descent: number
  readonly capHeight: number
  readonly xHeight: number
  readonly bbox: Font["bbox"]
  readonly characterSet: number[]
  readonly #glyphs: ReadonlyMap<number, Glyph>

  constructor(bytes: Uint8Array) {
    const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const tables = new Map<string, number>()
    for (let at = 12; at < 12 + 16 * file.getUint16(4); at += 16)
      tables.set(String.fromCharCode(...bytes.subarray(at, at + 4)), file.getUint32(at + 8))
    const numberAt = (table: string, at: number) => file.getInt16(tables.get(table)! + at)
    this.unitsPerEm = numberAt("head", 18)
    const [minX, minY, maxX, maxY] = [36, 38, 40, 42].map((at) => numberAt("head", at)) as [
      number,
      number,
      number,
      number,
    ]
    this.bbox = { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY }
    this.ascent = numberAt("hhea", 4)
    this.descent = numberAt("hhea", 6)
    this.xHeight = numberAt("OS/2", 86)
    this.capHeight = numberAt("OS/2", 88)

    const lastWidth = numberAt("hhea", 34) - 1
    this.#glyphs = new Map(
      readLetters(file, tables.get("cmap")!).map(([letter, id]) => {
        const advanceWidth = numberAt("hmtx", 4 * Math.min(id, lastWidth))
        return [letter, { id, codePoints: [letter], advanceWidth }]
      }),
    )
    this.characterSet = [...this.#glyphs.keys()]
  }

  glyphForCodePoint(letter: number): Glyph | null {
    return this.#glyphs.get(letter) ?? null
  }

  layout(text: string): { glyphs: Glyph[] } {
    return { glyphs: Array.from(text, (letter) => this.#glyphs.get(letter.codePointAt(0)!)!) }
  }

  createSubset(): never {
    throw new Error("The typeface is only embedded as a whole.")
  }
}

const UNICODE = 0x0003_0001
const IN_SEGMENTS = 4

/** The letters of the typeface, each with the number of its glyph. */
function readLetters(file: DataView, table: number): [letter: number, glyph: number][] {
  const count = file.getUint16(table + 2)
  const places = Array.from({ length: count }, (_, index) => table + 4 + 8 * index)
  const entry = places.find((at) => file.getUint32(at) === UNICODE)
  const start = table + (entry === undefined ? 0 : file.getUint32(entry + 4))
  if (entry === undefined || file.getUint16(start) !== IN_SEGMENTS)
    throw new Error("The typeface has no table of letters.")
  const letters: [number, number][] = []
  const size = file.getUint16(start + 6)
  for (let at = start + 14; at < start + 14 + size; at += 2) {
    const last = file.getUint16(at)
    const first = file.getUint16(at + size + 2)
    const delta = file.getUint16(at + 2 * size + 2)
    const offsetAt = at + 3 * size + 2
    const offset = file.getUint16(offsetAt)
    for (let letter = first; letter <= last && letter < 0xffff; letter++) {
      const listed = offset === 0 ? letter : file.getUint16(offsetAt + offset + 2 * (letter - first))
      const glyph = offset !== 0 && listed === 0 ? 0 : (listed + delta) & 0xffff
      if (glyph !== 0) letters.push([letter, glyph])
    }
  }
  return letters
}
