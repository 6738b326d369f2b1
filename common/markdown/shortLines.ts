import { type Lexer, type MarkedExtension, Tokenizer } from "marked"

const SHORT = 60
/** The narrowest width at which programs wrap a text. */
const WRAPPED_AT = 72

/**
 * Addresses and poems: a paragraph, or a point of a list, whose lines are all short keeps them. Any other has been wrapped,
 * and is one text; so is one in which a line ends early only because the next word is long. Badges stand beside each other.
 */
export const shortLines: MarkedExtension = {
  tokenizer: {
    paragraph(source) {
      return withShortLines(this.lexer, () => Tokenizer.prototype.paragraph.call(this, source))
    },
    list(source) {
      return withShortLines(this.lexer, () => Tokenizer.prototype.list.call(this, source))
    },
    /** The end of the line behind the tag is the same one. */
    tag(source) {
      const tag = Tokenizer.prototype.tag.call(this, source)
      const raw = /^<br ?\/?>[ \t]*\n/i.exec(source)?.[0]
      return tag && raw ? { ...tag, raw } : tag
    },
    /** Between Chinese or Japanese letters stands no blank. */
    inlineText(source) {
      const text = Tokenizer.prototype.inlineText.call(this, source)
      return text && { ...text, text: text.text.replace(BETWEEN_WIDE, "") }
    },
  },
}

/** A picture that is a link. */
const BADGE = /^(?:\[!\[|<(?:a|img)\s)/m
const LINE_END = /\\? *\n/g
const WIDE = /[\u2e80-\ua4cf\uac00-\ud7af\uff00-\uffef]/g
const BETWEEN_WIDE = /(?<=[\u2e80-\ua4cf\uff00-\uffef])\n(?=[\u2e80-\ua4cf\uff00-\uffef])/g

/** Changes the texts that wait to be read on: only there, all lines of a point in a list are together. */
function withShortLines<Block>({ inlineQueue }: Lexer, readBlock: () => Block): Block {
  const before = inlineQueue.length
  const block = readBlock()
  for (const text of inlineQueue.slice(before)) if (areShort(text.src)) text.src = text.src.replace(LINE_END, "  \n")
  return block
}

function areShort(text: string): boolean {
  if (!text.includes("\n") || BADGE.test(text)) return false
  const lines = text.split("\n")
  return lines.every((line, index) => {
    const [nextWord = ""] = (lines[index + 1] ?? "").split(" ")
    return widthOf(line) < SHORT && widthOf(`${line} ${nextWord}`) <= WRAPPED_AT
  })
}

const widthOf = (line: string): number => line.replace(WIDE, "aa").length
