import hljs from "highlight.js/lib/common"

// Some grammars take minutes over one endless line, and nobody reads its colours.
const ENDLESS_LINE = /[^\n]{1000}/

/** Code as HTML with coloured words; everything in it is escaped. Null for a language that is not known. */
export function highlightCode(code: string, language: string): string | null {
  if (ENDLESS_LINE.test(code)) return null
  return hljs.getLanguage(language) ? hljs.highlight(code, { language, ignoreIllegals: true }).value : null
}
