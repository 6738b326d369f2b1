import { isRecord } from "../../../common/json.ts"
import type { PageMessage } from "./messages.ts"

/**
 * A text that the page sends costs it more than 40 ms a megabyte, and until it has left nothing is drawn and no key is
 * heard. So long ones travel in pieces. Each begins with what it is, the number of its text and a space.
 */
const PIECE_LENGTH = 2 ** 17
/** More of the text follows; it ends here, and is a message, or a text that a message holds. */
const [MORE, MESSAGE, TEXT] = ["+", ".", "="]

/** Stands in a message for a long text, which JSON would write out once more. */
const TEXT_KEY = "pmr:text"
/** Records lie deeper than the long texts of documents and chats, and looking through them all would take too long. */
const DEPTH = 6

let lastId = 0

/** What is to be sent for a message, in this order. A short one is its JSON. */
export function inPieces(message: PageMessage): string[] {
  const pieces: string[] = []
  const args = mapTexts(message.args, DEPTH, (text) => {
    if (text.length <= PIECE_LENGTH || !text.isWellFormed()) return text
    pieces.push(...cut(text, TEXT))
    return { [TEXT_KEY]: String(lastId) }
  })
  const text = JSON.stringify({ ...message, args })
  if (pieces.length === 0 && text.length <= PIECE_LENGTH) return [text]
  return [...pieces, ...cut(text, MESSAGE)]
}

function cut(text: string, kind: string): string[] {
  const id = ++lastId
  const pieces: string[] = []
  for (let start = 0; start < text.length; ) {
    let end = start + PIECE_LENGTH
    // Half a character would not arrive.
    if (isFirstHalf(text.charCodeAt(end - 1))) end += 1
    pieces.push(`${end < text.length ? MORE : kind}${id} ${text.slice(start, end)}`)
    start = end
  }
  return pieces
}

const isFirstHalf = (code: number) => code >= 0xd800 && code < 0xdc00

/** Answers a message once it has come whole. */
export function createPieceReader(): (piece: string) => PageMessage | null {
  const coming = new Map<string, string[]>()
  const texts = new Map<string, string>()
  return (piece) => {
    if (piece.startsWith("{")) return JSON.parse(piece) as PageMessage
    const space = piece.indexOf(" ")
    const id = piece.slice(1, space)
    const pieces = coming.get(id) ?? []
    pieces.push(piece.slice(space + 1))
    coming.set(id, pieces)
    if (piece.startsWith(MORE!)) return null
    coming.delete(id)
    const text = pieces.join("")
    if (piece.startsWith(TEXT!)) {
      texts.set(id, text)
      return null
    }
    const message = JSON.parse(text) as PageMessage
    if (texts.size === 0) return message
    return { ...message, args: withTexts(message.args, texts) as unknown[] }
  }
}

/** The same value with other texts. What holds none of them stays the same record. */
function mapTexts(value: unknown, depth: number, change: (text: string) => unknown): unknown {
  if (typeof value === "string") return change(value)
  if (depth === 0) return value
  if (Array.isArray(value)) {
    const next = value.map((element) => mapTexts(element, depth - 1, change))
    return next.some((element, index) => element !== value[index]) ? next : value
  }
  if (!isRecord(value) || Object.getPrototypeOf(value) !== Object.prototype) return value
  const next = Object.entries(value).map(([key, field]) => [key, mapTexts(field, depth - 1, change)] as const)
  return next.some(([key, field]) => field !== value[key]) ? Object.fromEntries(next) : value
}

function withTexts(value: unknown, texts: Map<string, string>, depth = DEPTH): unknown {
  if (depth < 0) return value
  if (Array.isArray(value)) return value.map((element) => withTexts(element, texts, depth - 1))
  if (!isRecord(value)) return value
  const id = value[TEXT_KEY]
  if (typeof id !== "string") {
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, withTexts(field, texts, depth - 1)]))
  }
  const text = texts.get(id)
  texts.delete(id)
  return text
}
