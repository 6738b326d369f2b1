import { isUtf8 } from "node:buffer"
import type { FileHandle } from "node:fs/promises"

// Text files as people have them: UTF-8, or UTF-16 with a byte-order mark.

type Encoding = "utf-8" | "utf-16le" | "utf-16be"

interface TextForm {
  readonly encoding: Encoding
  readonly markLength: number
}

const SAMPLE_BYTES = 64 * 1024
const CHUNK_BYTES = 256 * 1024
const LINE_FEED = 10

function formOf(start: Uint8Array): TextForm {
  const [a, b, c] = start
  if (a === 0xef && b === 0xbb && c === 0xbf) return { encoding: "utf-8", markLength: 3 }
  if (a === 0xff && b === 0xfe) return { encoding: "utf-16le", markLength: 2 }
  if (a === 0xfe && b === 0xff) return { encoding: "utf-16be", markLength: 2 }
  return { encoding: "utf-8", markLength: 0 }
}

/** Judged by the beginning of a file: a zero byte, or mostly invalid characters, are no text. */
export function isText(start: Uint8Array): boolean {
  const { encoding } = formOf(start)
  if (encoding !== "utf-8") return true
  const sample = start.subarray(0, SAMPLE_BYTES)
  if (sample.includes(0)) return false
  const text = new TextDecoder().decode(sample)
  return text.split("\ufffd").length - 1 <= text.length / 2
}

export interface TextFile {
  readonly text: string
  /** Bytes of another text in the same encoding. */
  encode(text: string): Buffer
}

export function decodeText(bytes: Buffer): TextFile {
  const { encoding, markLength } = formOf(bytes)
  const mark = bytes.subarray(0, markLength)
  const content = bytes.subarray(markLength)
  if (encoding !== "utf-8") {
    const encode = (text: string) => {
      const units = Buffer.from(text, "utf16le")
      return Buffer.concat([mark, encoding === "utf-16le" ? units : units.swap16()])
    }
    return { text: new TextDecoder(encoding, { ignoreBOM: true }).decode(content), encode }
  }
  if (isUtf8(content)) return { text: content.toString(), encode: (text) => Buffer.concat([mark, Buffer.from(text)]) }
  // An older one-byte encoding: taken byte by byte, so that what is not edited stays as it is.
  return { text: bytes.toString("latin1"), encode: encodeBytes }
}

function encodeBytes(text: string): Buffer {
  if (/[^\0-\xff]/.test(text)) throw new Error("The file is not in UTF-8 and cannot hold some of the new characters.")
  return Buffer.from(text, "latin1")
}

export interface Lines {
  readonly lines: readonly string[]
  /** Lines of the whole file. */
  readonly total: number
}

/**
 * Some lines of a file of any size, and how many there are. Holds no more than those lines and a small buffer.
 * `first` counts from 1; a line keeps `maxLength` characters and a note of its length.
 */
export async function readLines(file: FileHandle, first: number, limit: number, maxLength: number): Promise<Lines> {
  const found = await linesOf(utf8Chunks(file), first, limit, maxLength)
  const isOneByte = found.lines.some((line) => line.includes("\ufffd")) && !(await isUnicode(file))
  // As `decodeText` takes it, so that what is shown can be found again.
  return isOneByte ? linesOf(utf8Chunks(file, true), first, limit, maxLength) : found
}

async function isUnicode(file: FileHandle): Promise<boolean> {
  const decoder = new TextDecoder("utf-8", { fatal: true })
  try {
    for await (const bytes of utf8Chunks(file)) decoder.decode(bytes, { stream: true })
    decoder.decode()
    return true
  } catch {
    return false
  }
}

async function linesOf(chunks: AsyncIterable<Buffer>, first: number, limit: number, maxLength: number): Promise<Lines> {
  const lines: string[] = []
  let total = 0
  let line = new LineStart(maxLength)
  let isOpen = false
  const isWanted = () => total + 1 >= first && lines.length < limit

  for await (const bytes of chunks) {
    let at = 0
    while (at < bytes.length) {
      const end = bytes.indexOf(LINE_FEED, at)
      if (isWanted()) line.add(bytes.subarray(at, end < 0 ? bytes.length : end))
      isOpen = end < 0
      if (isOpen) break
      if (isWanted()) {
        lines.push(line.finish())
        line = new LineStart(maxLength)
      }
      total++
      at = end + 1
    }
  }
  if (isOpen) {
    if (isWanted()) lines.push(line.finish())
    total++
  }
  return { lines, total }
}

/** The file's text in UTF-8, without a byte-order mark. A chunk is only good until the next one is asked for. */
async function* utf8Chunks(file: FileHandle, isOneByte = false): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES)
  let decode = (bytes: Buffer): Buffer => (isOneByte ? Buffer.from(bytes.toString("latin1")) : bytes)
  for (let position = 0; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, position)
    if (bytesRead === 0) return
    let bytes = buffer.subarray(0, bytesRead)
    if (position === 0) {
      const { encoding, markLength } = formOf(bytes)
      if (encoding !== "utf-8") {
        const decoder = new TextDecoder(encoding, { ignoreBOM: true })
        decode = (part) => Buffer.from(decoder.decode(part, { stream: true }))
      }
      bytes = bytes.subarray(markLength)
    }
    position += bytesRead
    yield decode(bytes)
  }
}

/** Collects the beginning of one line, however long it is, and counts the rest. */
class LineStart {
  readonly #decoder = new TextDecoder("utf-8", { ignoreBOM: true })
  readonly #maxLength: number
  #text = ""
  #length = 0
  #endsInReturn = false

  constructor(maxLength: number) {
    this.#maxLength = maxLength
  }

  add(bytes: Uint8Array): void {
    this.#take(this.#decoder.decode(bytes, { stream: true }))
  }

  finish(): string {
    this.#take(this.#decoder.decode())
    const length = this.#endsInReturn ? this.#length - 1 : this.#length
    return length > this.#maxLength ? `${this.#text} …[line clipped: ${length} chars]` : this.#text.slice(0, length)
  }

  #take(text: string): void {
    if (!text) return
    if (this.#text.length < this.#maxLength) this.#text += text.slice(0, this.#maxLength - this.#text.length)
    this.#length += text.length
    this.#endsInReturn = text.endsWith("\r")
  }
}
