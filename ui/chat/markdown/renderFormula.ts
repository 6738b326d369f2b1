import "./formula.css"
import katex from "katex"

/** TeX as HTML; everything in it is escaped. What cannot be read is shown as it was written. */
export function renderFormula(tex: string, displayMode: boolean): string {
  return katex.renderToString(tex, { throwOnError: false, displayMode, errorColor: "inherit" })
}
