import { isRightToLeft, stretchesOf } from "../../../common/textDirection.ts"
import { childrenOf, withoutElements } from "./elements.ts"
import type { Paragraph } from "./paragraphs.ts"
import { type Revision, revisionTag } from "./revisions.ts"
import { textToRunXml } from "./runText.ts"
import type { Splice } from "./splices.ts"
import { findCloseIdx, scanTags } from "./tags.ts"

// Word goes by what paragraphs and runs say of their direction, not by their letters.

type Properties = "w:pPr" | "w:rPr"

/** The element that says it, and those that have to stand behind that one. */
const directions: Readonly<Record<Properties, { name: string; later: RegExp }>> = {
  "w:pPr": {
    name: "w:bidi",
    later:
      /^w:(?:adjustRightInd|snapToGrid|spacing|ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|text.+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/,
  },
  "w:rPr": { name: "w:rtl", later: /^(?:w:(?:cs|em|lang|eastAsianLayout|specVanish|oMath|rPrChange)|w\d+:.+)$/ },
}

/** Nothing when the properties leave it to a style. */
function directionIn(properties: string, kind: Properties): "right" | "left" | undefined {
  const element = partsOf(properties, kind).present
  if (!element) return undefined
  return /=["'](?:0|false|off)["']/.test(properties.slice(element.start, element.end)) ? "left" : "right"
}

function turned(properties: string, kind: Properties, rightToLeft: boolean): string {
  const { name } = directions[kind]
  const element = rightToLeft ? `<${name}/>` : `<${name} w:val="0"/>`
  const { present, next } = partsOf(properties, kind)
  if (!next) return `<${kind}>${element}</${kind}>`
  const { start, end } = present ?? { start: next.start, end: next.start }
  return properties.slice(0, start) + element + properties.slice(end)
}

/** Where the direction stands, and before what it would have to. */
function partsOf(properties: string, kind: Properties) {
  const { name, later } = directions[kind]
  const tags = scanTags(properties)
  const close = findCloseIdx(tags, 0, kind)
  if (close < 0) return {}
  const own = childrenOf(tags, 0, close)
  const at = own.find((index) => tags[index]!.name === name)
  const end = at === undefined ? 0 : Math.max(at, findCloseIdx(tags, at, name))
  const present = at === undefined ? undefined : { start: tags[at]!.start, end: tags[end]!.end }
  return { present, next: tags[own.find((index) => later.test(tags[index]!.name)) ?? close]! }
}

const isRunTurned = (rPr: string): boolean => directionIn(rPr, "w:rPr") === "right"

/** Runs with a text, which otherwise look as `rPr` says. */
export const runsXml = (text: string, rPr: string, rightToLeft: boolean): string =>
  stretchesOf(text, rightToLeft)
    .map((stretch) => {
      const own = stretch.rightToLeft === isRunTurned(rPr) ? rPr : turned(rPr, "w:rPr", stretch.rightToLeft)
      return `<w:r>${own}${textToRunXml(stretch.text)}</w:r>`
    })
    .join("")

/** Whether a text can stand in a run that looks as `rPr` says. */
export const suitsRun = (text: string, rPr: string, rightToLeft: boolean): boolean =>
  !/\p{L}/u.test(text) || stretchesOf(text, rightToLeft).every((stretch) => stretch.rightToLeft === isRunTurned(rPr))

interface Turn {
  readonly rightToLeft: boolean
  /** Of the paragraph. */
  readonly properties: string
}

/** How a paragraph runs. One that doesn't say it has a style that suits its text. */
function turnOf(properties: string, text: string): Turn {
  const direction = directionIn(properties, "w:pPr")
  return { rightToLeft: direction ? direction === "right" : isRightToLeft(text), properties }
}

const withTurn = (turn: Turn, rightToLeft: boolean): Turn =>
  rightToLeft === turn.rightToLeft ? turn : { rightToLeft, properties: turned(turn.properties, "w:pPr", rightToLeft) }

/** For a new paragraph with a text, which gets the properties of the one beside it. */
export function turnBeside(beside: Paragraph, properties: string, text: string): Turn {
  const turn = turnOf(properties, beside.text)
  // All marks of a list stand on one side, and the texts of a column too.
  const isHeld = turn.rightToLeft && (beside.listLevel !== undefined || beside.cell !== "")
  return withTurn(turn, isHeld || isRightToLeft(text, turn.rightToLeft))
}

/** Turns a paragraph whose new text runs the other way, as a translated one does. */
export function planTurn(
  xml: string,
  { pPr, innerStart, text }: Paragraph,
  newText: string,
  revision: Revision,
): { readonly rightToLeft: boolean; readonly splices: Splice[] } {
  const { start, end } = pPr ?? { start: innerStart, end: innerStart }
  const former = turnOf(xml.slice(start, end), text)
  const meant = isRightToLeft(newText, former.rightToLeft)
  const { rightToLeft, properties } =
    meant === isRightToLeft(text, former.rightToLeft) ? former : withTurn(former, meant)
  if (properties === former.properties) return { rightToLeft, splices: [] }
  const kept = revision.tracked ? withFormer(properties, former.properties, revision) : properties
  return { rightToLeft, splices: [{ start, end, text: kept }] }
}

const notFormer = new Set(["w:rPr", "w:sectPr", "w:pPrChange"])

/** With how they were, for whoever rejects the change. An earlier change knows that already. */
function withFormer(properties: string, former: string, revision: Revision): string {
  if (properties.includes("<w:pPrChange")) return properties
  const before = withoutElements(former, notFormer) || "<w:pPr/>"
  return properties.replace(
    /<\/w:pPr>$/,
    () => `${revisionTag("w:pPrChange", revision)}>${before}</w:pPrChange></w:pPr>`,
  )
}
