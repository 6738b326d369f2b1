import { xmlDecode } from "../xml.ts"

const STYLE = /<w:style\s[^>]*w:type="paragraph"[^>]*>.*?<\/w:style>/gs
const valueIn = (xml: string, name: string): string | undefined =>
  new RegExp(`<w:${name}\\s+w:val="([^"]*)"`).exec(xml)?.[1]

/**
 * The style of what a person writes below a paragraph: the one that its own style names, and plain text ("") below a
 * heading that names none. Nothing when the text goes on in the same style.
 */
export function styleBelow(style: string, stylesXml: string): string | undefined {
  const styles = stylesXml.match(STYLE) ?? []
  const own = styles.find((xml) => xmlDecode(/\sw:styleId="([^"]*)"/.exec(xml)?.[1] ?? "") === style)
  if (!style || !own) return undefined
  const next = valueIn(own, "next")
  if (next !== undefined && xmlDecode(next) !== style) return xmlDecode(next)
  return /^(?:heading \d|title|subtitle)$/i.test(valueIn(own, "name") ?? "") ? "" : undefined
}
