import { closeSync, openSync, readdirSync, readSync } from "node:fs"
import { createRequire } from "node:module"
import { homedir } from "node:os"
import { basename, dirname, join } from "node:path"

/** How letters look, whatever their typeface is. */
export interface LetterKind {
  readonly isSerif?: boolean
  readonly isBold?: boolean
  readonly isItalic?: boolean
}

const { WINDIR = "C:\\Windows", LOCALAPPDATA = "" } = process.env
const folders: Readonly<Partial<Record<NodeJS.Platform, readonly string[]>>> = {
  win32: [join(WINDIR, "Fonts"), join(LOCALAPPDATA, "Microsoft/Windows/Fonts")],
  darwin: ["/System/Library/Fonts", "/Library/Fonts", join(homedir(), "Library/Fonts")],
  linux: ["/usr/share/fonts", "/usr/local/share/fonts", join(homedir(), ".local/share/fonts")],
}

/** Comes with the reader of texts, and has the letters of most European languages. */
const SHIPPED = createRequire(import.meta.url).resolve("pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf")

let shipped: readonly TypefaceFile[] | undefined
let onComputer: readonly TypefaceFile[] | undefined

export function shippedTypefaceFor(kind: LetterKind): TypefaceFile {
  shipped ??= typefacesIn(dirname(SHIPPED))
  return ranked(shipped, kind)[0]!
}

/** The best ones for a kind of letters come first. */
export function typefacesOfComputerFor(kind: LetterKind): TypefaceFile[] {
  onComputer ??= (folders[process.platform] ?? []).flatMap(typefacesIn)
  return ranked(onComputer, kind)
}

function ranked(files: readonly TypefaceFile[], kind: LetterKind): TypefaceFile[] {
  const ranks = new Map(files.map((file) => [file, file.rankFor(kind)]))
  return files.toSorted((one, other) => ranks.get(one)! - ranks.get(other)!)
}

function typefacesIn(folder: string): TypefaceFile[] {
  let names: string[]
  try {
    names = readdirSync(folder, { recursive: true }) as string[]
  } catch {
    return []
  }
  return names
    .filter((name) => /\.(?:ttf|otf|ttc|otc)$/i.test(name))
    .sort()
    .flatMap((name) => readTypefaces(join(folder, name)))
}

type Read = (at: number, length: number) => DataView

function withReader<T>(path: string, use: (read: Read) => T): T {
  const file = openSync(path, "r")
  try {
    return use((at, length) => {
      const bytes = new Uint8Array(length)
      readSync(file, bytes, 0, length, at)
      return new DataView(bytes.buffer)
    })
  } finally {
    closeSync(file)
  }
}

const COLLECTION = 0x74746366

/** None for a file that is no typeface, or a damaged one. */
function readTypefaces(path: string): TypefaceFile[] {
  try {
    return withReader(path, (read) => {
      const head = read(0, 12)
      if (head.getUint32(0) !== COLLECTION) return TypefaceFile.read(path, 0, read, 0)
      const starts = read(12, 4 * head.getUint32(8))
      const indexes = Array.from({ length: starts.byteLength / 4 }, (_, index) => index)
      return indexes.flatMap((index) => TypefaceFile.read(path, index, read, starts.getUint32(4 * index)))
    })
  } catch {
    return []
  }
}

interface Table {
  readonly at: number
  readonly length: number
}

const PLAIN_NAME = /^(?:arial|helvetica|liberationsans|notosans)/i
const USUAL_WIDTH = 5
const MONOSPACED = 9
const ITALIC = 0x201

/** One of the typefaces in a file. */
export class TypefaceFile {
  readonly path: string
  readonly index: number
  readonly #looks: DataView
  readonly #map: Table
  #letters: readonly number[] | undefined

  private constructor(path: string, index: number, looks: DataView, map: Table) {
    this.path = path
    this.index = index
    this.#looks = looks
    this.#map = map
  }

  /** None for one that only has pictures of its letters. */
  static read(path: string, index: number, read: Read, start: number): TypefaceFile[] {
    const list = read(start + 12, 16 * read(start + 4, 2).getUint16(0))
    const tables = new Map<string, Table>()
    for (let at = 0; at < list.byteLength; at += 16) {
      const name = String.fromCharCode(...new Uint8Array(list.buffer, at, 4))
      tables.set(name, { at: list.getUint32(at + 8), length: list.getUint32(at + 12) })
    }
    const [looks, map] = [tables.get("OS/2"), tables.get("cmap")]
    const isDrawn = ["glyf", "CFF ", "CFF2"].some((name) => tables.has(name)) && !tables.has("sbix")
    return looks && map && isDrawn ? [new TypefaceFile(path, index, read(looks.at, looks.length), map)] : []
  }

  /** The lower the better. */
  rankFor({ isSerif = false, isBold = false, isItalic = false }: LetterKind): number {
    const looks = this.#looks
    const name = basename(this.path)
    const [weight, width, kind, proportion] = [
      looks.getUint16(4),
      looks.getUint16(6),
      looks.getUint8(33),
      looks.getUint8(35),
    ]
    const faults = [
      width !== USUAL_WIDTH || proportion === MONOSPACED,
      ((looks.getUint16(62) & ITALIC) !== 0) !== isItalic,
      Math.abs(weight - (isBold ? 700 : 400)) > 50,
      (kind >= 2 && kind <= 10) !== isSerif,
      !PLAIN_NAME.test(name),
    ]
    // Among equal ones, the plainest has the shortest name.
    return faults.reduce((rank, fault) => 2 * rank + Number(fault), 0) * 1000 + name.length
  }

  hasAll(text: string): boolean {
    return Array.from(text).every((letter) => UNDRAWN.test(letter) || this.#has(letter.codePointAt(0)!))
  }

  #has(letter: number): boolean {
    this.#letters ??= withReader(this.path, (read) => readLetters(read(this.#map.at, this.#map.length)))
    const letters = this.#letters
    let [low, high] = [0, letters.length / 2 - 1]
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (letters[2 * middle]! <= letter) low = middle
      else high = middle - 1
    }
    return letters[2 * low]! <= letter && letters[2 * low + 1]! >= letter
  }
}

/** Some of them join letters, or choose one of their forms. */
const UNDRAWN = /[\s\p{Default_Ignorable_Code_Point}]/u

const IN_SEGMENTS = 4
const IN_GROUPS = 12

/** The first and the last letter of each stretch that a typeface has, in turn. */
function readLetters(map: DataView): number[] {
  const starts = Array.from({ length: map.getUint16(2) }, (_, index) => map.getUint32(8 + 8 * index))
  const letters: number[] = []
  const groups = starts.find((at) => map.getUint16(at) === IN_GROUPS)
  if (groups !== undefined) {
    const end = groups + 16 + 12 * map.getUint32(groups + 12)
    for (let at = groups + 16; at < end; at += 12) letters.push(map.getUint32(at), map.getUint32(at + 4))
    return letters
  }
  const segments = starts.find((at) => map.getUint16(at) === IN_SEGMENTS)
  const size = segments === undefined ? 0 : map.getUint16(segments + 6)
  for (let at = segments! + 14; at < segments! + 14 + size; at += 2)
    letters.push(map.getUint16(at + size + 2), map.getUint16(at))
  return letters
}
