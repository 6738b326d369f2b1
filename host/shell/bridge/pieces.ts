import { isRecord } from "../../../common/json.ts"

// Long texts travel in pieces. Each begins with what it is and the number of its text.

interface Lengths {
  readonly piece: number
  /** Longer messages travel in pieces. */
  readonly message: number
  /** A longer text inside a message travels by itself, since JSON would write it out once more. */
  readonly text: number
  /** How deep in a message such texts are looked for. */
  readonly depth: number
}
/**
 * What the page sends costs it more than 40 ms a megabyte, and until it has left nothing is drawn and no key is heard.
 * Records lie deeper than the long texts of documents and chats, and looking through them all would take too long.
 */
export const FROM_PAGE: Lengths = { piece: 2 ** 17, message: 2 ** 17, text: 2 ** 16, depth: 7 }
/** What is shorter is no burden to either side. Only what tools and files answer is longer, in one text. */
export const FROM_HOST: Lengths = { piece: 2 ** 18, message: 2 ** 20, text: 2 ** 20, depth: 2 }

/** More of the text follows; it ends here, and is a message, or a text that a message holds. */
const [MORE, MESSAGE, TEXT] = ["+", ".", "="]

/** Stands in a message for a long text. */
const TEXT_KEY = "pmr:text"

let lastId = 0

/**
 * What is to be sent for a message, in this order: the JSON of a short one, or the pieces of a long one, each of which is
 * made when it is asked for.
 */
export function inPieces(message: object, lengths: Lengths): string | Generator<string, undefined> {
  const texts: string[] = []
  const firstId = lastId
  const rest = mapTexts(message, lengths.depth, (text) => {
    if (text.length <= lengths.text) return text
    texts.push(text)
    return { [TEXT_KEY]: String(firstId + texts.length) }
  })
  const json = JSON.stringify(rest)
  if (texts.length === 0 && json.length <= lengths.message) return json
  lastId += texts.length + 1
  return piecesOf(texts, json, firstId, lengths.piece)
}

function* piecesOf(
  texts: readonly string[],
  json: string,
  firstId: number,
  length: number,
): Generator<string, undefined> {
  for (const [index, text] of texts.entries()) yield* cut(text, length, TEXT!, firstId + index + 1)
  yield* cut(json, length, MESSAGE!, firstId + texts.length + 1)
}

function* cut(text: string, length: number, kind: string, id: number): Generator<string, undefined> {
  for (let start = 0; start < text.length; start += length) {
    const piece = text.slice(start, start + length)
    const isLast = start + length >= text.length
    // Half a character would not arrive, except as JSON writes it.
    const sent = piece.isWellFormed() ? ` ${piece}` : JSON.stringify(piece)
    yield `${isLast ? kind : MORE}${id}${sent}`
  }
}

/** Answers a message once it has come whole. */
export function createPieceReader<Message>({ depth }: Lengths): (piece: string) => Message | null {
  const coming = new Map<string, string[]>()
  const texts = new Map<string, string>()
  return (piece) => {
    if (piece.startsWith("{")) return JSON.parse(piece) as Message
    const [, id = "", begin] = /^.(\d+)(.)/.exec(piece) ?? []
    const content = piece.slice(1 + id.length)
    const pieces = coming.get(id) ?? []
    pieces.push(begin === " " ? content.slice(1) : (JSON.parse(content) as string))
    coming.set(id, pieces)
    if (piece.startsWith(MORE!)) return null
    coming.delete(id)
    const text = pieces.join("")
    if (piece.startsWith(TEXT!)) {
      texts.set(id, text)
      return null
    }
    const message = JSON.parse(text) as Message
    return texts.size === 0 ? message : (withTexts(message, texts, depth) as Message)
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

function withTexts(value: unknown, texts: Map<string, string>, depth: number): unknown {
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
