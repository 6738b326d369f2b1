import hljs from "highlight.js/lib/common"

/** Code as HTML with coloured words; everything in it is escaped. Null for a language that is not known. */
export function highlightCode(code: string, language: string): string | null {
  return hljs.getLanguage(language) ? hljs.highlight(code, { language, ignoreIllegals: true }).value : null
}
