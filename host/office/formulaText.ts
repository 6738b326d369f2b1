import { childrenOf } from "./word/elements.ts"
import { findCloseIdx, scanTags } from "./word/tags.ts"
import { xmlDecode, xmlEncode } from "./xml.ts"

const FORMULA = /<m:oMath(?:\s[^>]*)?>.*?<\/m:oMath>/gs

/** The formulas in a piece of a Word document. */
export const formulasIn = (xml: string): string[] => (xml.match(FORMULA) ?? []).map(formulaText)

/** The piece with formulas as plain words. */
export const withFormulasAsWords = (xml: string): string =>
  xml
    .replace(/<m:oMathParaPr>.*?<\/m:oMathParaPr>|<\/?m:oMathPara(?:\s[^>]*)?>/gs, "")
    .replace(FORMULA, (one) => `<w:r><w:t xml:space="preserve">${xmlEncode(formulaText(one))}</w:t></w:r>`)

/** A formula in one line, such as "x<sup>2</sup> = (a+b)/(c)". */
export function formulaText(xml: string): string {
  const tags = scanTags(xml)
  const signIn = (from: number, to: number, name: string): string | undefined => {
    const tag = tags.slice(from, to).find((one) => one.name.endsWith(name))
    return tag && xmlDecode(/val="([^"]*)"/.exec(xml.slice(tag.start, tag.end))?.[1] ?? "")
  }
  const read = (parent: number, close: number): string[] =>
    childrenOf(tags, parent, close).map((at) => {
      const tag = tags[at]!
      const end = findCloseIdx(tags, at, tag.name)
      if (end < 0) return ""
      const name = tag.name.split(":").at(-1)!
      if (name === "t") return xmlDecode(xml.slice(tag.end, tags[end]!.start))
      if (name.endsWith("Pr")) return name === "naryPr" ? (signIn(at, end, "chr") ?? "∫") : ""
      const parts = read(at, end)
      const inner = parts.join("")
      switch (name) {
        case "sup":
        case "sub":
          return inner && `<${name}>${inner}</${name}>`
        case "num":
          return `(${inner})`
        case "den":
          return `/(${inner})`
        case "deg":
          return inner && `<sup>${inner}</sup>`
        case "rad":
          return `${parts.slice(0, -1).join("")}√(${parts.at(-1) ?? ""})`
        case "d":
          return `${signIn(at, end, "begChr") ?? "("}${parts.filter(Boolean).join(", ")}${signIn(at, end, "endChr") ?? ")"}`
        case "mr":
          return `${parts.join(", ")}; `
        case "fName":
          return `${inner} `
        default:
          return inner
      }
    })
  return read(-1, tags.length).join("").trim()
}
