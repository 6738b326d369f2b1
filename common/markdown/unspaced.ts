/** The characters of scripts in which a bold word has no blank beside it, as a part of a pattern's class. */
export const UNSPACED = `${["Han", "Hiragana", "Katakana", "Hangul", "Thai", "Lao", "Khmer", "Myanmar"]
  .map((script) => `\\p{scx=${script}}`)
  .join("")}\\uff00-\\uffef`
