import { withoutElements } from "./elements.ts"
import type { Segment } from "./paragraphs.ts"
import type { Splice } from "./splices.ts"

// The check boxes of older forms have no text. Here they have the signs that the newer ones show.
const EMPTY = "☐"
const TICKED = "☒"

/** All that people write for a box. */
export const BOX_SIGNS = "☐□☑☒✓✔✗✘"

/** The sign for a `w:checkBox` element. */
export function boxSign(element: string): string {
  const [, state = "on"] = /<w:checked(?:\s+w:val="(\w+)")?/.exec(element) ??
    /<w:default(?:\s+w:val="(\w+)")?/.exec(element) ?? ["", "off"]
  return /^(?:0|false|off)$/.test(state) ? EMPTY : TICKED
}

/** Gives a box the state that a sign means. */
export function planTick(xml: string, { text, elStart: start, elEnd: end }: Segment, sign: string): Splice[] {
  const isTicked = sign !== EMPTY && sign !== "□"
  if (isTicked === (text === TICKED)) return []
  const others = withoutElements(xml.slice(start, end), new Set(["w:checked"]))
  const state = `<w:checked w:val="${Number(isTicked)}"/>`
  return [{ start, end, text: others.replace("</w:checkBox>", `${state}</w:checkBox>`) }]
}
