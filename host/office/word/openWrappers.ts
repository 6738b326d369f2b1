import { withoutElements } from "./elements.ts"
import type { PackageTexts } from "./package.ts"
import { applySplices } from "./splices.ts"
import { scanTags } from "./tags.ts"

// The converter to HTML passes over some elements with all that they hold: texts that a program fills in, names with a
// reading above them, stretches with a direction of their own.

const AROUND_TEXT = new Set(["w:fldSimple", "w:ruby", "w:rubyBase", "w:bdo", "w:dir"])
const BESIDE_TEXT = new Set(["w:fldData", "w:rubyPr", "w:rt"])

/** Leaves the texts of such elements without them. */
export function openWrappers(texts: PackageTexts): void {
  for (const part of [texts.main, ...texts.related("footnotes", "endnotes")]) {
    const xml = texts.read(part)
    if (!/<w:(?:fldSimple|ruby|bdo|dir)[\s>]/.test(xml)) continue
    const text = withoutElements(xml, BESIDE_TEXT)
    const tags = scanTags(text).filter(({ name }) => AROUND_TEXT.has(name))
    texts.write(
      part,
      applySplices(
        text,
        tags.map(({ start, end }) => ({ start, end, text: "" })),
      ),
    )
  }
}
