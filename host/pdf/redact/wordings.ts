import { domainToUnicode } from "node:url"
import { decodeText, isText } from "../../files/textFile.ts"
import { xmlDecode } from "../../office/xml.ts"
import { endOfLetter, foldText, foldWording } from "../text/foldText.ts"

/** Words that have to be gone, and how they are recognised in the texts of a file. */
export class Wordings {
  readonly #folded: readonly (readonly [wording: string, folded: string])[]

  constructor(wordings: readonly string[]) {
    this.#folded = [...new Set(wordings)].map((wording) => [wording, foldWording(wording)])
  }

  /** Those that the text holds, as they were given; also when it is an address or markup that writes them otherwise. */
  in(text: string): string[] {
    const readings = readingsOf(text)
    if (!ADDRESS.test(text)) return this.inFolded(readings)
    // Addresses have no blanks, and put a dash, a point or something else between words.
    const addresses = readings.map(wordsOf)
    const isThere = (folded: string) => {
      const words = wordsOf(folded)
      return words ? addresses.some((address) => address.includes(words)) : readings.some((one) => one.includes(folded))
    }
    return this.#folded.filter(([, folded]) => isThere(folded)).map(([one]) => one)
  }

  inFolded(readings: readonly string[]): string[] {
    return this.#folded.filter(([, folded]) => readings.some((reading) => reading.includes(folded))).map(([one]) => one)
  }

  /**
   * Those that bytes of an unknown kind hold. Short words would be found by chance in any long file, so they are only
   * looked for in texts.
   */
  inBytes(bytes: Uint8Array): string[] {
    const content = bufferOf(bytes)
    if (isText(content)) return this.in(decodeText(content).text)
    const long = new Wordings(this.#folded.map(([wording]) => wording).filter((wording) => wording.length >= 5))
    const latin = content.toString("latin1").toLowerCase()
    return long.inFolded([latin, latin.replaceAll("\0", "")])
  }

  /** The text with "[redacted]" in place of the words. */
  without(text: string): string {
    let result = text
    for (const [, wording] of this.#folded) {
      const { text: folded, normMap } = foldText(result)
      const pieces: string[] = []
      let from = 0
      for (let at = folded.indexOf(wording); at >= 0; at = folded.indexOf(wording, at + wording.length)) {
        pieces.push(result.slice(from, normMap[at]), REDACTED)
        from = endOfLetter(result, normMap[at + wording.length - 1]!)
      }
      result = pieces.join("") + result.slice(from)
    }
    // In markup and addresses, or when the words are part of the replacement, nothing may be left either.
    return this.in(result).length > 0 ? "" : result
  }
}

const REDACTED = "[redacted]"

const ADDRESS = /^\s*[a-z][a-z\d+.-]+:\S/i

const wordsOf = (folded: string): string => folded.replace(/[^\p{L}\p{M}\p{N}]+/gu, " ").trim()

function readingsOf(text: string): string[] {
  const readings = [text]
  if (/[+_]/.test(text)) readings.push(text.replace(/[+_]/g, " "))
  for (const encoding of ["utf8", "latin1"] as const)
    for (const reading of [...readings]) readings.push(...withoutEscapes(reading, encoding))
  if (text.includes("xn--")) readings.push(text.replace(/xn--[a-z\d-]+/gi, domainToUnicode))
  if (text.includes("<")) readings.push(xmlDecode(text.replace(/<[^>]*>/g, "")), xmlDecode(text))
  return [...new Set(readings)].map((reading) => foldText(reading).text)
}

const ESCAPES = /(?:%[0-9a-f]{2})+/gi
/** An address can be part of another one, which is part of a third. */
const MOST_ROUNDS = 3

function withoutEscapes(address: string, encoding: BufferEncoding): string[] {
  const rounds: string[] = []
  for (let last = address; rounds.length < MOST_ROUNDS; rounds.push(last)) {
    const next = last.replace(ESCAPES, (codes) => Buffer.from(codes.replaceAll("%", ""), "hex").toString(encoding))
    if (next === last) break
    last = next
  }
  return rounds
}

const PACKED_LINES = /[\w+/]{60,}\r?\n[\w+/]{60,}/

/** Whether the words in it can be read as they stand. Mails and the like hold packed files as text. */
export const isSearchable = (content: Uint8Array): boolean =>
  isText(content) && !PACKED_LINES.test(decodeText(bufferOf(content)).text)

const bufferOf = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
