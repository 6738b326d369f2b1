const CODE = /^(`{3,}|~{3,}).*?^\1|`[^`\n]+`/gms
const FORMULA =
  /\$\$(?=\s*[\w\\({[])[^$]+\$\$(?!\$)|\$[^$\s][^$\n]*[\\^][^$\n]*(?<![\s\\])\$(?!\d)|\\([([]).*?\\[a-z]{2,}.*?\\[)\]]/is

/** Documents show a formula as the TeX code in which it is written. Answers what to tell whoever wrote one. */
export function formulaWarnings(markdown: string): string[] {
  const formula = FORMULA.exec(markdown.replace(CODE, ""))?.[0]
  if (!formula) return []
  const shown = formula.replace(/\s+/g, " ").slice(0, 60)
  return [`formulas such as ${shown} show as this code in a document; write them in plain characters, such as x² ≤ √2`]
}
