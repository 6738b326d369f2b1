import { stripInvalidXmlChars, xmlEncode } from "../xml.ts"

/** A text as the content of a run: line feeds become line breaks, tabs stay tabs. */
export function textToRunXml(text: string, tagName: "w:t" | "w:delText" = "w:t"): string {
  const element = (piece: string) => `<${tagName} xml:space="preserve">${xmlEncode(piece)}</${tagName}>`
  const pieces = stripInvalidXmlChars(text)
    .replaceAll("\r", "")
    .split(/([\n\t])/)
    .filter(Boolean)
  if (pieces.length === 0) return element("")
  return pieces.map((piece) => (piece === "\n" ? "<w:br/>" : piece === "\t" ? "<w:tab/>" : element(piece))).join("")
}
