import type { PDFiumPage } from "@hyzyla/pdfium"
import { type Box, boxAround } from "../appearance.ts"
import type { RunSlice } from "../text/findOnPage.ts"
import type { LetterStyle, PageGlyphs } from "../text/glyphs.ts"
import { placeSlices, RunGlyphs, type Box as TurnedBox } from "../text/placeSlices.ts"
import { turn } from "../text/point.ts"
import { coveredGlyphs } from "../text/replacedText.ts"
import { CAP_HEIGHT, DESCENT, type PdfTextRun } from "../text/textRun.ts"
import type { Color } from "./colors.ts"
import { columnsOf, joined, spanOf, type Word, wholeWordsOf, wordsOf } from "./lineWords.ts"
import { differs, drawPart, isSameAlong, isUpright, mainColor, onlyColor, type PartPicture } from "./partPicture.ts"
import type { Patch } from "./patch.ts"
import { Refusal } from "./refusal.ts"
import type { Replacement } from "./replaceText.ts"
import { type Typefaces, typesetOrRefuse } from "./typefaces.ts"

// Only what was asked for may change. So new words take the place of the old ones, and the rest of the line stays as the
// page draws it. Where they need more room, the words beside them are drawn anew, if nothing is lost by it: neither lines,
// bars and comments, nor that something was hidden.

interface Context {
  readonly items: readonly PdfTextRun[]
  /** For each of them the first one of those that it is one with. */
  readonly firsts: readonly number[]
  readonly drawing: PDFiumPage
  readonly glyphs: PageGlyphs
  readonly typefaces: Typefaces
  readonly pageNumber: number
  /** Where links, comments and fields stand. */
  readonly annotations: readonly Box[]
}

/** Some words drawn anew. */
interface Attempt {
  readonly words: readonly Word[]
  readonly texts: Patch["texts"]
  readonly width: number
  readonly room: number
}

/** Readers don't notice less. */
const NARROWEST = 0.85
const ROUNDING = 0.5
// As parts of the letters' size. The first is the widest gap that may stay behind a shorter word.
const LOOSE = 0.2
const USUAL_WIDTH = 0.5

/** What to draw for the changes of one line. */
export async function patchesFor(changes: readonly Replacement[], context: Context): Promise<Patch[]> {
  const line = new Line(changes, context)
  const patches: Patch[] = []
  for (const words of columnsOf(line.words, line.size))
    if (words.some((word) => word.changes.length > 0)) patches.push(...(await line.patchesOf(words)))
  return patches
}

class Line {
  readonly size: number
  readonly words: readonly Word[]
  readonly #context: Context
  readonly #run: PdfTextRun
  readonly #baseline: number
  readonly #inRuns = new Map<number, RunGlyphs>()
  /** What the page draws the line with. */
  readonly #objects: ReadonlySet<number>
  /** Whether the page shows a picture of the words, such as a scan, and these are only recognised in it. */
  readonly #isPicture: boolean

  constructor(changes: readonly Replacement[], context: Context) {
    this.#context = context
    const { items, firsts } = context
    const first = firsts[changes[0]!.line.runs[0]!.run]!
    const last = firsts.lastIndexOf(firsts[changes.at(-1)!.line.runs.at(-1)!.run]!)
    const covered = coveredGlyphs(context.glyphs)
    for (let run = first; run <= last; run++) this.#inRuns.set(run, new RunGlyphs(items[run]!, context.glyphs, covered))
    this.#run = items[first]!
    this.size = this.#run.size
    this.#baseline = turn(this.#run, -this.#run.angle).y
    const inRuns = [...this.#inRuns.values()]
    this.#isPicture = inRuns.some(({ isGuess }) => isGuess)
    const letters = inRuns.flatMap(({ all }) => all)
    if (letters.length === 0)
      throw new Refusal("the text could not be located precisely enough to replace. Use redact to remove it instead.")
    const words = wordsOf(items, [...this.#inRuns.keys()], changes, (slices) => this.#placeOf(slices))
    // Where the readers of the page differ, nobody can tell which letters are whose.
    const isClear = words.every((word) => word.letters.length > 0)
    if (!isClear) this.words = [{ ...joined(words), ...this.#ends(last), letters }]
    else this.words = this.#isPicture ? wholeWordsOf(words) : words
    this.#objects = context.glyphs.objectsOf(letters, BLUR)
  }

  async patchesOf(words: readonly Word[]): Promise<Patch[]> {
    const changed = words.filter(({ changes }) => changes.length > 0)
    const wanted = changed.map(({ text }) => text).join(" ")
    if (!this.#isPicture && !changed.every((word) => this.#areSeen([word])))
      throw new Refusal(
        `"${oldWords(changed)}" can't be seen on page ${this.#context.pageNumber}: something lies over it, or it has the colour of what is behind it. Replacing it would show what is hidden there.`,
      )
    const alone = await this.#attempts(changed.map((word) => [word]))
    const isApart = changed.every((word) => this.#isPicture || !word.holdsOthers || this.#isPlain([word]))
    const mayStandAlone = isApart && alone.every(fits)
    const isSnug = alone.every(
      ({ width, room }, index) => room - width <= LOOSE * this.size || changed[index] === words.at(-1),
    )
    // A ground of their own is for the new words, and not for others.
    const hasGround = changed.some(({ changes }) => changes.some(({ background }) => background))
    if (mayStandAlone && (isSnug || hasGround || this.#isPicture)) return alone.map((one) => this.#patch(one))
    const start = words.indexOf(changed[0]!)
    // The computer may lack the letters of the words beside them.
    const longer = await this.#attempts([words.slice(start), words]).catch((error) => {
      if (error instanceof Refusal) return []
      throw error
    })
    const moved = this.#isPicture ? undefined : longer.find((one) => fits(one) && this.#isPlain(one.words))
    if (moved) return [this.#patch(moved)]
    if (changed.length > 1) {
      const last = words.indexOf(changed.at(-1)!)
      return [...(await this.patchesOf(words.slice(0, last))), ...(await this.patchesOf(words.slice(last)))]
    }
    if (mayStandAlone) return alone.map((one) => this.#patch(one))
    const isTooWide = this.#isPicture || !longer.some(fits)
    const tightest = this.#isPicture || longer.length === 0 ? alone : longer
    const excess = Math.ceil(Math.min(...tightest.map(excessOf)))
    if (isTooWide)
      throw new Refusal(
        `"${wanted.slice(0, 40)}" is ${Math.max(1, excess)}pt too wide for the line it sits on. A PDF cannot re-flow, so it has to fit in the space the old words occupied. Shorten it, or edit the source document and re-export.`,
      )
    throw new Refusal(
      `"${wanted.slice(0, 40)}" needs more room than "${oldWords(changed)}", and the words beside it can't be moved: they have lines, bars, colours or comments that would not go with them. Shorten it, or edit the source document and re-export.`,
    )
  }

  #placeOf(slices: readonly RunSlice[]): Pick<Word, "letters" | "x0" | "x1"> {
    const { items } = this.#context
    const pieces = slices
      .filter(({ run, from, to }) => items[run]!.str.slice(from, to).trim())
      .map((slice) => {
        const inRun = this.#inRuns.get(slice.run)!
        return inRun.of(slice) ?? (slice.to - slice.from === inRun.run.str.length ? inRun.all : undefined)
      })
    const letters = pieces.every((piece) => piece) ? pieces.flatMap((piece) => piece!) : []
    const [x0, x1] = this.#spanOf(letters, this.#inRuns.get(slices[0]!.run)!)
    return { letters, x0, x1 }
  }

  /** The room of letters that lean is only known by the corners of the page. */
  #spanOf(letters: readonly number[], inRun: RunGlyphs): readonly [x0: number, x1: number] {
    if (isUpright(this.#run.angle)) return inRun.spanOf(letters)
    const origins = letters.map((letter) => turn(this.#context.glyphs.originOf(letter), -this.#run.angle).x)
    return [Math.min(...origins), Math.max(...origins) + USUAL_WIDTH * this.size]
  }

  /** Where its runs begin and end. */
  #ends(lastRun: number): Pick<Word, "x0" | "x1"> {
    const run = this.#context.items[lastRun]!
    const { angle } = this.#run
    return { x0: turn(this.#run, -angle).x, x1: turn(run, -angle).x + run.w }
  }

  #attempts(choices: readonly (readonly Word[])[]): Promise<Attempt[]> {
    return Promise.all(choices.map((words) => this.#attempt(words)))
  }

  async #attempt(words: readonly Word[]): Promise<Attempt> {
    const pieces: { text: string; readonly style: LetterStyle }[] = []
    for (const word of words) {
      if (!word.text) continue
      const own = this.#context.glyphs.styleOf(word.letters[0]!)
      const color = word.changes.find((change) => change.color)?.color
      const style = this.#isPicture ? { ...PLAIN, color: color ?? PLAIN.color } : { ...own, color: color ?? own.color }
      const piece = pieces.at(-1)
      const text = piece ? word.lead + word.text : word.text
      if (piece && isSameStyle(piece.style, style)) piece.text += text
      else pieces.push({ text, style })
    }
    const texts: Patch["texts"][number][] = []
    for (const { text, style } of pieces) {
      const kind = { ...style, isSerif: style.isSerif || this.#run.isSerif === true }
      texts.push({ ...(await typesetOrRefuse(this.#context.typefaces, text, kind)), ...style })
    }
    const width = texts.reduce((sum, { text, font }) => sum + font.widthOfTextAtSize(text, this.size), 0)
    // Where recognised words end in the picture is a guess, for which their cover leaves room.
    const { x0, x1 } = spanOf(words)
    const room = (this.#isPicture ? this.#coverOf(words).x1 : x1) - x0
    return { words, texts: this.#run.isFromRight ? texts.reverse() : texts, width, room }
  }

  /** Whether each letter changes how the page looks. */
  #areSeen(words: readonly Word[]): boolean {
    const letters = words.flatMap((word) => word.letters)
    const [shown, ground] = [
      this.#picture(this.#coverOf(words), {}),
      this.#picture(this.#coverOf(words), { isGround: true }),
    ]
    return letters.every((letter) => {
      const ink = this.#context.glyphs.inkOf(letter)
      return differs(shown, ground, boxAround(ink.flatMap(({ x, y }) => [x, y])))
    })
  }

  /** Whether words can be drawn anew elsewhere in their line and look as before. */
  #isPlain(words: readonly Word[]): boolean {
    const { glyphs } = this.#context
    const { x0, x1, ...heights } = this.#coverOf(words)
    // What only begins or ends beside them stays as it is.
    const cover = { x0: x0 + BLUR, x1: x1 - BLUR, ...heights }
    const ground = this.#picture(cover, { isGround: true })
    const commented = this.#picture(cover, { isGround: true, withComments: true })
    if (![ground, commented].every((picture) => isSameAlong(picture, this.#run.angle))) return false
    if (this.#context.annotations.some((box) => isPartly(box, cover))) return false
    const isOfOneStyle = words.every(({ letters }) => {
      const styles = letters.map((letter) => glyphs.styleOf(letter))
      return styles.every((style) => isSameStyle(style, styles[0]!))
    })
    return isOfOneStyle && this.#areSeen(words)
  }

  #patch({ words, texts, width, room }: Attempt): Patch {
    const [first, last] = [words[0]!, words.at(-1)!]
    const { angle } = this.#run
    const changes = words.flatMap((word) => word.changes)
    // Where a coloured bar or a line ends beside the words, it is kept best by leaving that alone.
    const covers = [BLUR, CLOSE].map((margin) => this.#coverOf(words, margin))
    const cover = covers.find((one) => isSameAlong(this.#picture(one, { isGround: true }), angle)) ?? covers[0]!
    const isMoved = words.some((word) => word.changes.length === 0)
    const { x0, x1 } = spanOf(words)
    const squeeze = width > 0 ? Math.min(1, room / width) : 1
    const background = isMoved ? undefined : changes.find((change) => change.background)?.background
    return {
      from: first.from,
      to: last.to,
      place: {
        ...turn({ x: x0, y: this.#baseline }, angle),
        from: first.from.at,
        to: last.to.at,
        width: x1 - x0,
        size: this.size,
        angle,
      },
      cover,
      ground: background ?? this.#groundOf(cover),
      texts,
      indent: this.#run.isFromRight ? room - width * squeeze : 0,
      squeeze,
      isMoved,
      labels: [...new Set(changes.map(({ label }) => label))],
    }
  }

  #groundOf(cover: TurnedBox): Color | PartPicture {
    const picture = this.#picture(cover, { isGround: true, scale: 8 })
    const color = this.#isPicture ? mainColor(picture) : onlyColor(picture)
    if (color) return color.map((part) => part / 255) as unknown as Color
    if (isUpright(cover.angle)) return isSameAlong(picture, cover.angle) ? this.#stripesOf(cover, picture) : picture
    throw new Refusal("it stands at an angle on a ground of several colours, which can't be drawn anew.")
  }

  /** Lines and bars that go on along the words, as a narrow piece of them shows them: it can be drawn very finely. */
  #stripesOf(cover: TurnedBox, { box: whole }: PartPicture): PartPicture {
    const piece = this.#picture({ ...cover, x1: cover.x0 + 1 }, { isGround: true, scale: 40 })
    const [left, bottom, right, top] = piece.box
    const isAcross = Math.abs(Math.cos(cover.angle)) > 0.5
    return { ...piece, box: isAcross ? [whole[0], bottom, whole[2], top] : [left, whole[1], right, whole[3]] }
  }

  #coverOf(words: readonly Word[], besideThem = BLUR): TurnedBox {
    const { angle } = this.#run
    if (this.#isPicture) {
      const { items, glyphs } = this.#context
      const slices = words.map(({ from, to }) => ({
        run: from.run,
        from: from.at,
        to: to.run === from.run ? to.at : items[from.run]!.str.length,
      }))
      const covers = placeSlices(items, slices, glyphs).map(({ cover }) => cover)
      return around(
        covers.flatMap(({ x0, x1 }) => [x0, x1]),
        covers.flatMap(({ y0, y1 }) => [y0, y1]),
        angle,
      )
    }
    if (!isUpright(angle)) {
      const [x0, x1] = [words[0]!.x0, words.at(-1)!.x1]
      return around(
        [x0, x1],
        [-DESCENT, CAP_HEIGHT].map((part) => this.#baseline + part * this.size),
        angle,
      )
    }
    const inRun = this.#inRuns.get(words[0]!.from.run)!
    const ink = inRun.inkOf(words.flatMap(({ letters }) => letters))
    const [xs, ys] = [ink.map(({ x }) => x), ink.map(({ y }) => y)]
    // Letters of the same word stand closer than others.
    const next = this.words[this.words.indexOf(words.at(-1)!) + 1]
    const ends = [words[0] !== this.words[0] && !words[0]!.lead, next !== undefined && !next.lead]
    const [isLeftClose, isRightClose] = this.#run.isFromRight ? ends.reverse() : ends
    return {
      ...around(xs, ys, angle),
      x0: Math.min(...xs) - (isLeftClose ? CLOSE : besideThem),
      x1: Math.max(...xs) + (isRightClose ? CLOSE : besideThem),
    }
  }

  #picture(cover: TurnedBox, { isGround = false, withComments = false, scale = 4 }): PartPicture {
    const { x0, x1, y0, y1, angle } = cover
    const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => turn({ x, y }, angle)))
    const box = boxAround(corners.flatMap(({ x, y }) => [x, y]))
    const without = isGround && !this.#isPicture ? this.#objects : new Set<number>()
    return drawPart(this.#context.drawing, box, { scale, withComments, without })
  }
}

/** Whether a link or comment is for some of the words only. It would not go with them. */
function isPartly([left, bottom, right, top]: Box, { x0, x1, y0, y1, angle }: TurnedBox): boolean {
  const corners = [left, right].flatMap((x) => [bottom, top].map((y) => turn({ x, y }, -angle)))
  const [from, low, to, high] = boxAround(corners.flatMap(({ x, y }) => [x, y]))
  const isInLine = Math.min(high, y1) - Math.max(low, y0) > (y1 - y0) / 3
  return isInLine && Math.min(to, x1) - Math.max(from, x0) > 1 && (from > x0 + 1 || to < x1 - 1)
}

const PLAIN: LetterStyle = { color: [0, 0, 0], opacity: 1, isBold: false, isItalic: false, isSerif: false }

// In points: the edges of letters are blurred into the pixels around them.
const BLUR = 1
const CLOSE = 0.2

const around = (xs: readonly number[], ys: readonly number[], angle: number): TurnedBox => ({
  x0: Math.min(...xs) - BLUR,
  x1: Math.max(...xs) + BLUR,
  y0: Math.min(...ys) - BLUR,
  y1: Math.max(...ys) + BLUR,
  angle,
})

/** How many points are missing, however narrow the letters are. */
const excessOf = ({ width, room }: Attempt): number => width * NARROWEST - room
const fits = (attempt: Attempt): boolean => excessOf(attempt) <= ROUNDING

const isSameStyle = (one: LetterStyle, other: LetterStyle): boolean =>
  one.isBold === other.isBold &&
  one.isItalic === other.isItalic &&
  one.opacity === other.opacity &&
  one.color.every((part, index) => part === other.color[index])

const oldWords = (words: readonly Word[]): string =>
  words
    .flatMap(({ changes }) => changes.map(({ line }) => line.text))
    .join(" ")
    .slice(0, 50)
