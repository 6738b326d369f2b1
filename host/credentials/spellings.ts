/**
 * Programs and files write a text in many ways: JSON, shells, YAML, XML and addresses each put other signs in the place
 * of some characters, and one may be packed into another. Letters and digits stay as they are in all of them.
 */

/** A backslash, which may itself be packed into an address or a page. */
const SLASH = String.raw`(?:\\(?:u005c)?|%(?:25)*5c|&(?:amp;)*#(?:92|x5c);)`
/** Each packing doubles them and adds one. Without a limit, a text of nothing else would be searched for minutes. */
const MAX_SLASHES = 15
const SLASHES = `${SLASH}{1,${MAX_SLASHES}}`
const ANY_SLASHES = `${SLASH}{0,${MAX_SLASHES}}`
const AMPERSAND = String.raw`(?:&|\\{1,${MAX_SLASHES}}u0026)(?:amp;)*`
/** Shells put the lines of a text into one, and files break and indent them. */
const BLANK = String.raw`${ANY_SLASHES}\s|${SLASHES}(?:[nrt]|(?:u00|x)(?:0[9ad]|20)|01[125])|%(?:25)*(?:0[9ad]|20)|${AMPERSAND}(?:nbsp|#0*(?:9|10|13|32|160)|#x0*(?:9|a|d|20|a0));`

/** Programs colour what was looked for, such as how a key begins. */
const COLOURS = String.raw`(?:\u001b\[[\d;]*[mK])*`

const NAMES: Readonly<Record<string, string>> = { "&": "amp", "<": "lt", ">": "gt", '"': "quot", "'": "apos" }

/** Longer ways to write a character, of which the usual one is only the beginning. */
const LONGER: Readonly<Record<string, readonly string[]>> = {
  "'": ["''", `'${SLASHES}''`, `'${ANY_SLASHES}"'${ANY_SLASHES}"'`],
  '"': ['""'],
  $: [String.raw`\$\$`],
  "%": ["%%", "%25", "%2525"],
  "&": ["&amp;", "&amp;amp;", "&(?:amp;)*#(?:0*38|x0*26);"],
  ";": ["&(?:amp;)*#(?:0*59|x0*3b);"],
}

const hex = (code: number, length = 2): string => code.toString(16).padStart(length, "0")

/** What may stand for one character that is neither a letter nor a digit nor a blank. */
function formsOf(character: string): readonly string[] {
  const code = character.codePointAt(0)!
  const bytes = [...Buffer.from(character)]
  const raw = character.replace(/[\\^$.*+?()[\]{}|/-]/g, "\\$&")
  const inAddress = bytes.map((byte) => `%(?:25)*${hex(byte)}`).join("")
  const inPage = `${AMPERSAND}(?:${NAMES[character] ?? "-"}|#0*${code}|#x0*${hex(code, 1)});`
  const escaped = [
    [...Array(character.length).keys()].map((unit) => `u${hex(character.charCodeAt(unit), 4)}`),
    bytes.map((byte) => `x${hex(byte)}`),
    bytes.map((byte) => byte.toString(8).padStart(3, "0")),
    code < 256 ? [`x${hex(code)}`] : [],
  ]
    .filter((units) => units.length > 0)
    .map((units) => units.map((unit) => `${SLASHES}${unit}`).join(""))
  return [`(?:${ANY_SLASHES}(?:${raw}|${inAddress}|${inPage})|${escaped.join("|")})`, ...(LONGER[character] ?? [])]
}

/** Letters and digits; or backslashes and what they stand before; or several of one character, all written alike. */
const PIECES = /[A-Za-z0-9]+|(\\*)(?:(\s+)|([^\sA-Za-z0-9\\])\3*)|\\+/gu

interface Forms {
  readonly after: readonly RegExp[]
  readonly before: readonly RegExp[]
}

const known = new Map<string, Forms>()

/** How a piece of a text may be written behind a place, and how before one. */
function formsOfPiece(piece: string): Forms {
  const forms = known.get(piece)
  if (forms) return forms
  const [, slashes = "", blanks, character] = [...piece.matchAll(PIECES)][0]!
  const times = `{${(piece.length - slashes.length) / (character ?? " ").length}}`
  const rest = character
    ? formsOf(character).map((form) => `(?:${form})${times}`)
    : blanks
      ? [`(?:${BLANK})${times}`, `(?:${BLANK})+`, `(?:${BLANK}|\\+)${times}`]
      : [""]
  const ownSlashes = (slashes.length || piece.length) * (MAX_SLASHES + 1)
  const sources = rest.map((form) => (slashes || !(character || blanks) ? `${SLASH}{1,${ownSlashes}}${form}` : form))
  const made = {
    after: sources.map((source) => new RegExp(COLOURS + source + COLOURS, "iy")),
    before: sources.map((source) => new RegExp(`(?<=(${COLOURS}${source}${COLOURS}))`, "iy")),
  }
  if (piece.length < 10) known.set(piece, made)
  return made
}

/**
 * Where `value` stands in the text, however it is written, when the `length` letters and digits from `offset` of it on
 * stand at `at`.
 */
export function spelledPlace(
  text: string,
  at: number,
  value: string,
  offset: number,
  length: number,
): readonly [start: number, end: number] | null {
  const before = piecesOf(value.slice(0, offset)).reverse()
  const start = reach(at, before, (place, piece) =>
    isWord(piece)
      ? text.startsWith(piece, place - piece.length) && place >= piece.length
        ? [place - piece.length]
        : []
      : formsOfPiece(piece).before.flatMap((form) => {
          form.lastIndex = place
          const found = form.exec(text)
          return found ? [place - found[1]!.length] : []
        }),
  )
  if (start.length === 0) return null
  const end = reach(at + length, piecesOf(value.slice(offset + length)), (place, piece) =>
    isWord(piece)
      ? text.startsWith(piece, place)
        ? [place + piece.length]
        : []
      : formsOfPiece(piece).after.flatMap((form) => {
          form.lastIndex = place
          return form.test(text) ? [form.lastIndex] : []
        }),
  )
  return end.length === 0 ? null : [Math.min(...start), Math.max(...end)]
}

/** Where a value without a letter or digit may begin. */
export function* beginningsOf(value: string, text: string): Generator<number> {
  const forms = formsOfPiece(piecesOf(value)[0]!).after.map(({ source }) => source)
  for (const { index } of text.matchAll(new RegExp(forms.join("|"), "gi"))) yield index
}

const piecesOf = (text: string): string[] => text.match(PIECES) ?? []
const isWord = (piece: string): boolean => /^[A-Za-z0-9]/.test(piece)

/** All places that the pieces may lead to: a quotation mark may be one, or the first half of a doubled one. */
function reach(
  from: number,
  pieces: readonly string[],
  next: (place: number, piece: string) => readonly number[],
): readonly number[] {
  let places: readonly number[] = [from]
  for (const piece of pieces) {
    places = places.length === 1 ? next(places[0]!, piece) : [...new Set(places.flatMap((place) => next(place, piece)))]
    if (places.length === 0) break
  }
  return places
}
