import { type MarkedExtension, Tokenizer } from "marked"

const SHORT = 60
/** The narrowest width at which programs wrap a text. */
const WRAPPED_AT = 72

/**
 * Addresses and poems: a paragraph whose lines are all short keeps them. Any other has been wrapped, and is one text;
 * so is one in which a line ends early only because the next word is long. Badges stand beside each other.
 */
export const shortLines: MarkedExtension = {
  tokenizer: {
    paragraph(source) {
      const paragraph = Tokenizer.prototype.paragraph.call(this, source)
      if (!paragraph?.text.includes("\n")) return paragraph
      const lines = paragraph.text.split("\n")
      const isShort =
        !BADGE.test(paragraph.text) &&
        lines.every((line, index) => {
          const [nextWord = ""] = (lines[index + 1] ?? "").split(" ")
          return widthOf(line) < SHORT && widthOf(`${line} ${nextWord}`) <= WRAPPED_AT
        })
      return isShort ? { ...paragraph, tokens: this.lexer.inline(paragraph.text.replace(LINE_END, "  \n")) } : paragraph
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

const widthOf = (line: string): number => line.replace(WIDE, "aa").length
