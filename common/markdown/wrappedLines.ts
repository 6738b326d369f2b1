import { Lexer, type MarkedOptions, type Token, type TokensList } from "marked"

/** The shortest line that somebody may have wrapped. */
const NARROWEST = 60
/** Chinese and Japanese letters are wide, and a line may end behind each. */
const WIDE = "[\\u2e80-\\ua4cf\\uff00-\\uffef]"
const ALL_WIDE = new RegExp(`${WIDE}|[\\uac00-\\ud7af]`, "g")
const BETWEEN_WIDE = new RegExp(`${WIDE}\\n${WIDE}`)
/** A link is one. */
const FIRST_WORD = new RegExp(`\\n(!?\\[[^\\]]*\\][([][^)\\]]*\\S+|${WIDE}|\\S+?(?=${WIDE}|\\s|$))`)

/** Without a stop, before a word in small letters, or in letters of which there are no others. An address is no word, nor is a label. */
const WITHIN_SENTENCE = /[^.!?:…。！？：]\n["'“„«(]*(?!\S*[@/.]\S|[^\n.!?]{0,20}[:：])[\p{Ll}\p{Lo}]/u
/** Blanks or a backslash that end a line, and labels and signs that begin one. */
const HARD_END = /(?: {2}|\\)$/
const BEFORE_LABEL = /\n(?:\*\*[^*\n]{1,40}(?::\*\*|\*\*:)|\p{Extended_Pictographic})/u
const BEFORE_BADGE = /\n(?:\[!\[|<(?:a|img|picture)\s)/
const BEHIND_TAG = /<br ?\/?>\n/i

const widthOf = (text: string): number => text.replace(ALL_WIDE, "aa").length

/**
 * Joins the lines of a paragraph that were wrapped by hand; all other line ends stay. A long line that ends within a
 * sentence was wrapped, and so was each line beside it that had no room for the next word. `isGrowing`: the text is still
 * being written, and nothing that follows may change a line end that is shown.
 */
export function joinWrappedLines(text: string, isGrowing = false): string {
  const [first = "", ...others] = text.split("\n")
  const ends = others.map((next, index) => {
    const line = others[index - 1] ?? first
    const place = `${line.trim()}\n${next.trim()}`
    const width = place.indexOf("\n") + (line.match(ALL_WIDE)?.length ?? 0)
    /** The room that the next word would have needed. */
    const needed = width + 1 + widthOf(FIRST_WORD.exec(place)?.[1] ?? "")
    const isWithin = needed > NARROWEST && WITHIN_SENTENCE.test(place)
    const isHard = HARD_END.test(line) || BEFORE_LABEL.test(place)
    return { next, place, needed, isHard, margin: isWithin && !isHard ? Math.max(width, NARROWEST) : 0 }
  })
  let margin = isGrowing ? 0 : ends.reduce((widest, end) => Math.max(widest, end.margin), 0)
  const parts = ends.map(({ next, place, needed, isHard, ...end }) => {
    margin = Math.max(margin, end.margin)
    const isWrapped = end.margin > 0 || (margin > 0 && needed > margin && !isHard)
    return signBetween(place, isWrapped) + next.trim()
  })
  return first.trim() + parts.join("")
}

function signBetween(place: string, isWrapped: boolean): string {
  // The tag has ended the line already.
  if (BEHIND_TAG.test(place)) return ""
  if (isWrapped) return BETWEEN_WIDE.test(place) ? "" : " "
  // Badges stand beside each other.
  return BEFORE_BADGE.test(place) ? " " : "\n"
}

/** Reads Markdown with line ends where a line was ended. It needs the option `breaks`. */
export class LineLexer extends Lexer {
  readonly #isGrowing: boolean

  constructor(options: MarkedOptions, isGrowing = false) {
    super(options)
    this.#isGrowing = isGrowing
  }

  override blockTokens(source: string, tokens?: Token[], isClipped?: boolean): Token[]
  override blockTokens(source: string, tokens?: TokensList, isClipped?: boolean): TokensList
  override blockTokens(source: string, tokens: Token[] = [], isClipped = false): Token[] {
    const blocks = super.blockTokens(source, tokens, isClipped)
    // Only now all lines of a point in a list are together.
    if (tokens === this.tokens)
      for (const text of this.inlineQueue)
        if (text.src.includes("\n")) text.src = joinWrappedLines(text.src, this.#isGrowing)
    return blocks
  }
}
