import { access } from "node:fs/promises"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import type { Block, OutputFormats, Page, Word, Worker } from "tesseract.js"
import { shippedFile } from "../shippedFile.ts"
import { hasDarkAreas, isEmptyPaper, isGrainy, wordsOnWhite } from "./darkAreas.ts"
import { dotsOf, onlyIn } from "./dots.ts"
import { linesIn, missedPlaces, type ReadLine, textOf, withMissedWords } from "./missedWords.ts"
import { recognizedText } from "./recognizedText.ts"
import { LINE_DPI, withoutGrid } from "./ruledLines.ts"
import { hasColumns, hasTextsAside } from "./scannedColumns.ts"

let modelFolder = fileURLToPath(shippedFile("../tessdata"))

/** Where the language model lies in this installation. */
export function setOcrModelFolder(folder: string): void {
  modelFolder = folder
}

/** The models of the languages, the leading one first. English alone knows no accents. */
const EUROPEAN = ["fra", "eng"]
/** The model that knows most accents. Beside another one it is not always asked for them. */
export const ACCENTED = ["fra"]

/** Beside the plain ones, the letters that some model knows. Others are taken for signs that look alike, or for two. */
const ACCENTED_LETTERS = "àâäæçèéêëîïñôöùûüÿœ"

/** The types know only some of the options. */
const WITH_LAYOUT = { rotateRadians: 0, tessedit_pageseg_mode: "3" }
const TO_FIND_LINES = { ...WITH_LAYOUT, user_defined_dpi: LINE_DPI }

/** What the recognition says of upright text, even in a bad scan. It is less sure of text that lies on its side. */
export const SURE = 75
const isSure = ({ confidence }: Word): boolean => confidence >= SURE
/** Below it nothing in a text can be made out. */
const NONSENSE = 50
/** Most pages that aren't upright stand on their head, or lie on one side. */
export const QUARTERS = [0, 2, 1, 3]

const lettersOf = (text: string): string[] =>
  text
    .normalize("NFC")
    .toLowerCase()
    .match(/[\p{L}\p{M}]/gu) ?? []
const isKnown = (letter: string): boolean => /[a-z]/.test(letter) || ACCENTED_LETTERS.includes(letter)

export const knowsLetters = (text: string): boolean => lettersOf(text).every(isKnown)

/** Whether a text can be looked for at all. What is in another script becomes other letters. */
export const knowsScript = (text: string): boolean => knowsLetters(text) || lettersOf(text).some(isKnown)

export interface Reading {
  readonly text: string
  /** Also what is less likely to be right, for who looks for a word that must not be there. */
  readonly seen: string
  /** From 0 to 100. Text that stands on its head becomes nonsense. */
  readonly confidence: number
}

interface ReadPage {
  readonly lines: readonly ReadLine[]
  readonly confidence: number
}

/** The library's types leave one of its outputs out. */
type Answer = Page & { readonly layoutBlocks: Block[] | null }

/**
 * Reads the text in pictures, in a thread of its own that starts with the first one. It takes some 250 MB, so there is
 * one for all pictures of a tool call, and whoever made it ends it.
 */
export class PictureReader implements AsyncDisposable {
  /** How far the last page had to be turned. Those of one scan lie alike. */
  quarters = 0
  readonly #models: readonly string[]
  #worker: Promise<Worker> | undefined

  constructor(models: readonly string[] = EUROPEAN) {
    this.#models = models
  }

  async read(picture: Uint8Array): Promise<string> {
    return (await this.readWithCare(picture)).text
  }

  /**
   * Also tells how sure it is of what it has read. In black and white a coloured cell or a shadow is as black as the words
   * in it, so a page with dark areas is read again with all its words on white.
   */
  async readWithCare(picture: Uint8Array): Promise<Reading> {
    const page = await this.#inBlackAndWhite(picture)
    const dots = await dotsOf(page)
    const isDark = hasDarkAreas(dots)
    const greys = (isDark || isGrainy(dots)) && (await dotsOf(await this.#inGrey(picture)))
    // A picture that has no greys comes with a bit a dot.
    const hasGreys = greys && greys.rowLength >= greys.width
    // In its grain the recognition would look for words for a minute.
    if (hasGreys && !isDark && isEmptyPaper(greys)) return { text: "", seen: "", confidence: 0 }
    const plain = await this.#readOnce(picture, page)
    const text = textOf(plain.lines)
    if (!hasGreys || !isDark) return { text: recognizedText(plain.lines), seen: text, confidence: plain.confidence }
    const onWhite = await wordsOnWhite(greys)
    const other = await this.#readOnce(onWhite, await this.#inBlackAndWhite(onWhite))
    const isNonsense = plain.confidence < NONSENSE
    return {
      text: recognizedText(isNonsense ? other.lines : withMissedWords(plain.lines, other.lines, isSure)),
      seen: `${text}\n${textOf(other.lines)}`,
      confidence: Math.max(plain.confidence, other.confidence),
    }
  }

  async #readOnce(picture: Uint8Array, page: Buffer): Promise<ReadPage> {
    const { imageBinary, layoutBlocks } = await this.#ask(
      page,
      { imageBinary: true, layoutBlocks: true },
      TO_FIND_LINES,
    )
    const layout = linesIn(layoutBlocks)
    if (hasTextsAside(layout)) return this.#linesOf(picture, WITH_LAYOUT)
    // Between the lines around a table's cells whole rows are lost. The layout takes them out, but in black and white.
    const bare = pngIn(imageBinary)
    const withoutLines = await withoutGrid(page, bare, () => this.#inGrey(picture))
    // The layout puts columns in order, but loses single digits of tables.
    const { lines, confidence } = await this.#linesOf(withoutLines ?? picture)
    if (hasColumns(lines)) return this.#linesOf(picture, WITH_LAYOUT)
    // Without it, letters that are much larger than the others are taken for none.
    const missed = missedPlaces(layout, lines)
    if (missed.length === 0) return { lines, confidence }
    const other = await this.#linesOf(onlyIn(missed, await dotsOf(bare)), TO_FIND_LINES)
    return {
      lines: withMissedWords(lines, other.lines, isSure),
      confidence: lines.length > 0 ? confidence : other.confidence,
    }
  }

  async #linesOf(picture: Uint8Array, options = {}): Promise<ReadPage> {
    const { blocks, confidence } = await this.#ask(picture, { blocks: true }, options)
    return { lines: linesIn(blocks), confidence }
  }

  async #inBlackAndWhite(picture: Uint8Array): Promise<Buffer> {
    return pngIn((await this.#ask(picture, { imageBinary: true })).imageBinary)
  }

  async #inGrey(picture: Uint8Array): Promise<Buffer> {
    return pngIn((await this.#ask(picture, { imageGrey: true })).imageGrey)
  }

  async #ask(picture: Uint8Array, output: Partial<OutputFormats>, options = {}): Promise<Answer> {
    this.#worker ??= start(this.#models)
    const worker = await this.#worker
    const answer = worker.recognize(Buffer.from(picture), options, { text: false, ...output })
    const { data } = await answer.catch(() => {
      throw new Error("The picture could not be read.")
    })
    return data as Answer
  }

  async [Symbol.asyncDispose](): Promise<void> {
    const worker = await this.#worker?.catch(() => undefined)
    await worker?.terminate()
  }
}

const pngIn = (url: string | null): Buffer => Buffer.from(url?.slice(url.indexOf(",") + 1) ?? "", "base64")

async function start(models: readonly string[]): Promise<Worker> {
  // The library would leave its thread behind when it finds no model.
  for (const model of models)
    await access(join(modelFolder, `${model}.traineddata.gz`)).catch(() => {
      throw new Error("Scans cannot be read: the language model is missing from this installation.")
    })
  const { createWorker, OEM } = await import("tesseract.js")
  return new Promise((resolve, reject) => {
    createWorker([...models], OEM.LSTM_ONLY, {
      langPath: modelFolder,
      gzip: true,
      cacheMethod: "none",
      // Without it an unreadable picture would end the whole host.
      errorHandler: (error: unknown) => reject(new Error(`The text could not be read: ${error}`)),
    }).then(resolve, reject)
  })
}
