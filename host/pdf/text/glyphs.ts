import type { PDFiumPage } from "@hyzyla/pdfium"
import { type FoldedText, foldPieces } from "./foldText.ts"
import type { Point } from "./point.ts"

/** The rasteriser's own functions, for which its package has no methods. Numbers are places in its memory. */
export interface Engine {
  readonly HEAPU8: Uint8Array
  readonly wasmExports: { malloc(size: number): number; free(place: number): void }
  _FPDF_ClosePage(page: number): void
  _FPDFPage_GetRotation(page: number): number
  _FPDFPage_SetRotation(page: number, quarters: number): void
  _FPDF_PageToDevice(page: number, ...areaTurnPointAndAnswer: number[]): number
  _FPDFText_LoadPage(page: number): number
  _FPDFText_ClosePage(text: number): void
  _FPDFText_CountChars(text: number): number
  _FPDFText_GetUnicode(text: number, index: number): number
  _FPDFText_GetCharOrigin(text: number, index: number, x: number, y: number): number
  _FPDFText_GetCharBox(text: number, index: number, left: number, right: number, bottom: number, top: number): number
  _FPDFText_GetLooseCharBox(text: number, index: number, box: number): number
  _FPDFText_GetTextObject(text: number, index: number): number
  _FPDFTextObj_GetFont(object: number): number
  _FPDFTextObj_GetTextRenderMode(object: number): number
  _FPDFTextObj_SetTextRenderMode(object: number, mode: number): number
  _FPDFFont_GetIsEmbedded(font: number): number
  _FPDFFont_GetGlyphPath(font: number, letter: number, size: number): number
  _FPDFPage_Flatten(page: number, use: number): number
  _FPDFPage_CountObjects(page: number): number
  _FPDFPage_GetObject(page: number, index: number): number
  _FPDFFormObj_CountObjects(form: number): number
  _FPDFFormObj_GetObject(form: number, index: number): number
  _FPDFPageObj_GetType(object: number): number
  _FPDFPageObj_SetStrokeWidth(object: number, width: number): number
  _FPDFPageObj_Transform(object: number, ...matrix: number[]): void
  _FPDFPageObj_GetBounds(object: number, left: number, bottom: number, right: number, top: number): number
}

interface Drawn {
  readonly turns: ReadonlyMap<number, number>
  readonly pictures: readonly {
    readonly turn: number
    readonly isForm: boolean
    readonly left: number
    readonly bottom: number
    readonly right: number
    readonly top: number
  }[]
}

/** Stands for a hyphen at the end of a line together with that end. */
export const DIVIDING_HYPHEN = "\u0002"
const isDoubtfulHyphen = (letter: string): boolean => letter === DIVIDING_HYPHEN || letter === "\u00ad"

const FINE_GRID = 1_000_000

// The engine's numbers for these.
export const INVISIBLE = 3
const PICTURE = 3
/** A drawing within the drawing, which may hold pictures. */
export const FORM = 5

/** The package keeps both to itself. */
export const engineOf = (page: PDFiumPage) => page as unknown as { readonly module: Engine; readonly pageIdx: number }

/**
 * The characters of a page where the rasteriser draws them, in the space of the page. The reader of texts only knows
 * where whole runs begin and end. It takes the page over, and gives it back to the rasteriser when it is disposed.
 */
export class PageGlyphs {
  readonly count: number
  readonly #engine: Engine
  readonly #page: number
  readonly #text: number
  readonly #answer: number
  #memory: DataView | undefined
  #drawn: Drawn | undefined

  constructor(page: PDFiumPage) {
    const { module, pageIdx } = engineOf(page)
    this.#engine = module
    this.#page = pageIdx
    this.#text = module._FPDFText_LoadPage(pageIdx)
    if (!this.#text) throw new Error(`The characters of page ${page.number + 1} can't be read.`)
    this.count = module._FPDFText_CountChars(this.#text)
    this.#answer = module.wasmExports.malloc(32)
  }

  textOf(index: number): string {
    const code = this.#engine._FPDFText_GetUnicode(this.#text, index)
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : "\ufffd"
  }

  originOf(index: number): Point {
    const at = this.#answer
    this.#engine._FPDFText_GetCharOrigin(this.#text, index, at, at + 8)
    return { x: this.#view.getFloat64(at, true), y: this.#view.getFloat64(at + 8, true) }
  }

  /** The corners of what it paints. */
  inkOf(index: number): Point[] {
    const at = this.#answer
    this.#engine._FPDFText_GetCharBox(this.#text, index, at, at + 8, at + 16, at + 24)
    const side = (place: number) => this.#view.getFloat64(at + 8 * place, true)
    return corners(side(0), side(1), side(2), side(3))
  }

  /** The corners of the room that it takes in its line. */
  cellOf(index: number): Point[] {
    const at = this.#answer
    this.#engine._FPDFText_GetLooseCharBox(this.#text, index, at)
    const side = (place: number) => this.#view.getFloat32(at + 4 * place, true)
    return corners(side(0), side(2), side(3), side(1))
  }

  /**
   * Whether the page shows something else in its place: scans have the text that was recognised in them under or over
   * their picture. Where its letters stand is no more than a guess.
   */
  isUnseen(index: number): boolean {
    const object = this.#engine._FPDFText_GetTextObject(this.#text, index)
    if (!object) return false
    if (this.#engine._FPDFTextObj_GetTextRenderMode(object) === INVISIBLE) return true
    this.#drawn ??= this.#readDrawn()
    const turn = this.#drawn.turns.get(object)
    if (turn === undefined) return false
    const { x, y } = this.originOf(index)
    return this.#drawn.pictures.some(
      (one) => !one.isForm && one.turn > turn && x >= one.left && x <= one.right && y >= one.bottom && y <= one.top,
    )
  }

  /** Whether nothing is drawn for it, since neither the file nor the rasteriser has a typeface with this letter. */
  isMissing(index: number): boolean {
    const engine = this.#engine
    const object = engine._FPDFText_GetTextObject(this.#text, index)
    const font = object && engine._FPDFTextObj_GetFont(object)
    if (!font || engine._FPDFFont_GetIsEmbedded(font)) return false
    if (/[\s\p{Cc}\p{Default_Ignorable_Code_Point}]/u.test(this.textOf(index))) return false
    return !engine._FPDFFont_GetGlyphPath(font, engine._FPDFText_GetUnicode(this.#text, index), 1)
  }

  /** How much of the page its pictures take, from 0 to 1: more where they overlap, nothing when the page is blank. */
  pictureShare(): number | undefined {
    this.#drawn ??= this.#readDrawn()
    if (this.#drawn.turns.size === 0) return undefined
    return this.#drawn.pictures.reduce((share, { left, bottom, right, top }) => {
      const [from, to] = [this.inPicture({ x: left, y: bottom }), this.inPicture({ x: right, y: top })]
      return share + Math.abs((to.x - from.x) * (to.y - from.y))
    }, 0)
  }

  /** What the page draws, each with its turn: what comes later lies on top. */
  #readDrawn(): Drawn {
    const engine = this.#engine
    const turns = new Map<number, number>()
    const pictures: Drawn["pictures"][number][] = []
    const at = this.#answer
    for (let turn = 0; turn < engine._FPDFPage_CountObjects(this.#page); turn++) {
      const object = engine._FPDFPage_GetObject(this.#page, turn)
      turns.set(object, turn)
      const type = engine._FPDFPageObj_GetType(object)
      if (type !== PICTURE && type !== FORM) continue
      engine._FPDFPageObj_GetBounds(object, at, at + 4, at + 8, at + 12)
      const [left, bottom, right, top] = [0, 4, 8, 12].map((place) => this.#view.getFloat32(at + place, true))
      pictures.push({ turn, isForm: type === FORM, left: left!, bottom: bottom!, right: right!, top: top! })
    }
    return { turns, pictures }
  }

  /** Where a place lies in a picture of the page: from 0 to 1, from the upper left corner. */
  inPicture({ x, y }: Point): Point {
    const at = this.#answer
    this.#engine._FPDF_PageToDevice(this.#page, 0, 0, FINE_GRID, FINE_GRID, 0, x, y, at, at + 4)
    return { x: this.#view.getInt32(at, true) / FINE_GRID, y: this.#view.getInt32(at + 4, true) / FINE_GRID }
  }

  [Symbol.dispose](): void {
    this.#engine.wasmExports.free(this.#answer)
    this.#engine._FPDFText_ClosePage(this.#text)
    this.#engine._FPDF_ClosePage(this.#page)
  }

  /** The memory is another one after it has grown. */
  get #view(): DataView {
    const { buffer } = this.#engine.HEAPU8
    if (this.#memory?.buffer !== buffer) this.#memory = new DataView(buffer)
    return this.#memory
  }
}

const corners = (left: number, right: number, bottom: number, top: number): Point[] =>
  [left, right].flatMap((x) => [bottom, top].map((y) => ({ x, y })))

/** The text of a page as the rasteriser reads it, in the forms in which wording is compared. They map to its glyphs. */
export function readingsOfGlyphs(glyphs: PageGlyphs): FoldedText[] {
  const letters = Array.from({ length: glyphs.count }, (_, index) => glyphs.textOf(index))
  return (letters.some(isDoubtfulHyphen) ? ["", "-"] : [""]).map((hyphen) =>
    foldPieces(letters.map((letter) => (isDoubtfulHyphen(letter) ? hyphen : letter))),
  )
}
