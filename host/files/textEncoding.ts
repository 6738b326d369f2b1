import { isAscii, isUtf8 } from "node:buffer"
import { createRequire } from "node:module"
import type Iconv from "iconv-lite"
import { encodingByLetters } from "./lettersOfText.ts"

// How the bytes of a text are read. Files say it by a byte-order mark, and pages by a name in their head; what is left is
// UTF-8 or comes from an older program, and its letters tell.

/** Bytes in, characters out. With `stream`, a character may go on in the next piece. */
export interface Decoder {
  decode(bytes: Uint8Array, options?: { stream: boolean }): string
}

const WINDOWS = "windows-1252"
/** Has the tones of its letters behind them. */
const VIETNAMESE = "windows-1258"
/** So far from its beginning. */
export const NAMED_WITHIN = 4096

export interface Mark {
  readonly encoding?: "utf-8" | "utf-16le" | "utf-16be"
  readonly length: number
}

export function markOf(start: Uint8Array): Mark {
  const [a, b, c] = start
  if (a === 0xef && b === 0xbb && c === 0xbf) return { encoding: "utf-8", length: 3 }
  if (a === 0xff && b === 0xfe) return { encoding: "utf-16le", length: 2 }
  if (a === 0xfe && b === 0xff) return { encoding: "utf-16be", length: 2 }
  return { length: 0 }
}

/** Of a text without a byte-order mark. `announced` is what whoever sent it calls the encoding. */
export function encodingOf(content: Buffer, announced = ""): string {
  const named = knownEncoding(announced) ?? encodingNamedIn(content)
  // Texts keep the old name in their head when they are saved in UTF-8.
  if (isUtf8(content)) return (isAscii(content) && named) || "utf-8"
  if (named && named !== "utf-8") return named
  // A few damaged characters are no other encoding.
  const text = content.toString()
  const broken = text.match(/\ufffd/g)?.length ?? 0
  const whole = text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0
  return whole >= broken ? "utf-8" : encodingByLetters(content)
}

const NAME_IN_PAGE = /(<\?xml\s[^>]*\bencoding\s*=\s*["']|<meta\s[^>]*\bcharset\s*=\s*["']?)([\w.:-]+)/i

/** What a page or another file with tags says in its head. */
export function encodingNamedIn(start: Buffer): string | undefined {
  if (start.find((byte) => byte > 0x20) !== 0x3c) return undefined // "<"
  const found = knownEncoding(NAME_IN_PAGE.exec(start.toString("latin1", 0, NAMED_WITHIN))?.[2] ?? "")
  // In this one nobody could have read the name.
  return found?.startsWith("utf-16") ? undefined : found
}

/** For a page that is kept in UTF-8 from now on, whatever it was in. */
export function namingUtf8(text: string): string {
  if (!/^\s*</.test(text)) return text
  return text.slice(0, NAMED_WITHIN).replace(NAME_IN_PAGE, "$1utf-8") + text.slice(NAMED_WITHIN)
}

function knownEncoding(name: string): string | undefined {
  if (!name) return undefined
  try {
    return new TextDecoder(name).encoding
  } catch {
    return undefined
  }
}

export function decoderOf(encoding: string): Decoder {
  if (encoding === WINDOWS) return windowsDecoder
  return (!encoding.startsWith("utf-") && fullDecoder(encoding)) || new TextDecoder(encoding, { ignoreBOM: true })
}

/** The decoders of Node lack many characters, such as the rarer Korean syllables. */
function fullDecoder(encoding: string): Decoder | undefined {
  const iconv: typeof Iconv = createRequire(import.meta.url)("iconv-lite")
  if (!iconv.encodingExists(encoding)) return undefined
  const decoder = iconv.getDecoder(encoding)
  return {
    decode(bytes, { stream } = { stream: false }) {
      const text = decoder.write(Buffer.from(bytes)) + (stream ? "" : (decoder.end() ?? ""))
      return encoding === VIETNAMESE ? text.normalize("NFC") : text
    },
  }
}

// Node reads this encoding as Latin-1, which has no such characters. Bytes without one stay what they are.
const windowsCharacters = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ"
const windowsDecoder: Decoder = {
  decode: (bytes) =>
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
      .toString("latin1")
      .replace(/[\x80-\x9f]/g, (character) => windowsCharacters[character.charCodeAt(0) - 0x80]!),
}

/** Undefined when the encoding has no such character. */
export function encodeText(text: string, encoding: string): Buffer | undefined {
  if (encoding === "utf-8") return text.includes("\ufffd") ? undefined : Buffer.from(text)
  if (isAscii(Buffer.from(text))) return Buffer.from(text)
  const bytesOf = bytesByCharacter(encoding)
  const bytes: number[] = []
  for (const character of text) {
    const written = encoding === VIETNAMESE && !bytesOf.has(character) ? withToneBehind(character) : character
    for (const part of written) {
      const found = bytesOf.get(part)
      if (!found) return undefined
      bytes.push(...found)
    }
  }
  return Buffer.from(bytes)
}

function withToneBehind(letter: string): string {
  const parts = letter.normalize("NFD")
  const tone = /[\u0300\u0301\u0303\u0309\u0323]/.exec(parts)?.[0]
  return tone ? parts.replace(tone, "").normalize("NFC") + tone : letter
}

/** By trying all single bytes, and then the pairs of those that mean nothing alone. */
function bytesByCharacter(encoding: string): ReadonlyMap<string, readonly number[]> {
  const decoder = decoderOf(encoding)
  const found = new Map<string, readonly number[]>()
  const note = (...bytes: number[]) => {
    const character = decoder.decode(Uint8Array.from(bytes))
    const isOne = [...character].length === 1 && character !== "\ufffd"
    if (isOne && !found.has(character)) found.set(character, bytes)
    return isOne
  }
  const every = Array.from({ length: 256 }, (_, byte) => byte)
  const leads = every.filter((byte) => !note(byte))
  for (const lead of leads) for (const trail of every.slice(0x30)) note(lead, trail)
  return found
}
