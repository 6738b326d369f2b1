import { type MarkedExtension, Tokenizer } from "marked"
import { UNSPACED } from "./unspaced.ts"

const IS_UNSPACED = new RegExp(`[${UNSPACED}]`, "u")
const SIGN = "[\\p{P}\\p{S}]"
const SIGN_ACROSS_BOLD = new RegExp(
  `(?<=[${UNSPACED}]\\*{2,3})(?!\\*)${SIGN}|(?!\\*)${SIGN}(?=\\*{2,3}[${UNSPACED}])`,
  "gu",
)

const LINK = /^(!?\[(?:\\.|`[^`\n]*`|[^[\]\\`])*\]\()((?:[^()<>"\n]|\([^()<>"\n]*\))+)((?:"[^"\n]*")?\))/
/** Other words in brackets, "[1](see page 3)", are none. */
const SPACED_FILE = /^\S.* .*\.(?=\d*[a-z])[a-z\d]{1,5}$/i

/**
 * Marks that people and models write though the standard does not read them: bold words with a bracket or "%" at their
 * end in scripts without blanks, and addresses with a blank.
 */
export const typedMarks: MarkedExtension = {
  // The standard takes a sign beside the marks for the end of a word, and asks for a blank behind it.
  hooks: { emStrongMask: (text) => text.replace(SIGN_ACROSS_BOLD, (sign) => "a".repeat(sign.length)) },
  tokenizer: {
    emStrong(text, masked, before) {
      const isBold = text.startsWith("**") && IS_UNSPACED.test(before ?? "")
      return Tokenizer.prototype.emStrong.call(this, text, masked, isBold ? "" : before)
    },
    link(text) {
      const [raw, label, address = "", end] = LINK.exec(text) ?? []
      if (!raw || !SPACED_FILE.test(address.trim())) return false
      const link = Tokenizer.prototype.link.call(this, `${label}<${address.trim()}> ${end}`)
      return link ? { ...link, raw } : false
    },
  },
}
