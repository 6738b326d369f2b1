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
      if (!isShort) return paragraph
      const text = paragraph.text.replace(LINE_END, (_end, tag = "  \n") => tag)
      return { ...paragraph, tokens: this.lexer.inline(text) }
    },
  },
}

/** A picture that is a link. */
const BADGE = /^(?:\[!\[|<(?:a|img)\s)/m
const LINE_END = /(?:(<br ?\/?>)|\\)? *\n/gi
const WIDE = /[\u2e80-\ua4cf\uac00-\ud7af\uff00-\uffef]/g

const widthOf = (line: string): number => line.replace(WIDE, "aa").length
