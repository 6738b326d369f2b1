import { type PDFDocument, PDFHexString, type PDFPage, PDFString } from "@cantoo/pdf-lib"
import { bounds, cornersOf, type MatchLine } from "../text/findOnPage.ts"
import type { Point } from "../text/point.ts"
import type { Color } from "./colors.ts"
import { numbers, shortNumber } from "./drawing.ts"

// Every annotation brings its own drawing, since not every viewer draws one for it.

const MAX_AUTHOR = 120
/** Of a comment. */
export const MAX_CONTENTS = 2000
const PRINTED = 4
const NOTE_SIZE = 16

export interface Mark {
  readonly subtype: "Highlight" | "Underline" | "StrikeOut"
  readonly rects: readonly MatchLine[]
  readonly color: Color
  readonly opacity: number
  readonly contents: string
  readonly author: string
  /** The drawing for one line, in the space of its text. */
  draw(line: MatchLine, color: string): string
}

export function addMarkup(document: PDFDocument, page: PDFPage, mark: Mark): void {
  const { subtype, rects, color, opacity, contents, author } = mark
  const { context } = document
  const box = bounds(rects, 2)
  const drawings = rects.map((line) => {
    const drawing = mark.draw(line, numbers(...color))
    if (line.angle === 0) return drawing
    const [cos, sin] = [Math.cos(line.angle), Math.sin(line.angle)]
    return `q ${[cos, sin, -sin, cos].map((value) => value.toFixed(6)).join(" ")} 0 0 cm\n${drawing}\nQ`
  })
  const blending = { Type: "ExtGState", BM: subtype === "Highlight" ? "Multiply" : "Normal", ca: opacity, CA: opacity }
  const appearance = context.stream(["/GS0 gs", ...drawings].join("\n"), {
    ...form(box),
    Resources: { ExtGState: { GS0: blending } },
  })
  const annotation = context.obj({
    Type: "Annot",
    Subtype: subtype,
    Rect: box,
    QuadPoints: rects.flatMap(cornersOf).flatMap(({ x, y }) => [x, y]),
    C: [...color],
    CA: opacity,
    F: PRINTED,
    M: PDFString.of(pdfDate(new Date())),
    T: textString(author, MAX_AUTHOR),
    ...(contents && { Contents: textString(contents, MAX_CONTENTS) }),
    AP: { N: context.register(appearance) },
  })
  page.node.addAnnot(context.register(annotation))
}

export interface Note extends Point {
  readonly contents: string
  readonly author: string
  readonly color: Color
}

/** A sticky note, whose marker has its top left corner at the place. Answers what the marker covers. */
export function addNote(document: PDFDocument, page: PDFPage, { x, y, contents, author, color }: Note): Box {
  const { context } = document
  const box: Box = [x, y - NOTE_SIZE, x + NOTE_SIZE, y]
  const square = `${numbers(x, y - NOTE_SIZE, NOTE_SIZE, NOTE_SIZE)} re`
  const line = (to: number, down: number) => `${numbers(x + 3.5, y - down)} m ${numbers(x + to, y - down)} l S`
  const drawing = [
    `${numbers(...color)} rg`,
    `${square} f`,
    "0.25 0.25 0.25 RG 0.7 w",
    `${square} S`,
    "1 1 1 RG 1.1 w",
    line(12.5, 5.5),
    line(12.5, 8.5),
    line(10.5, 11.5),
  ]
  const annotation = context.obj({
    Type: "Annot",
    Subtype: "Text",
    Name: "Comment",
    Rect: box,
    Contents: textString(contents, MAX_CONTENTS),
    T: textString(author, MAX_AUTHOR),
    M: PDFString.of(pdfDate(new Date())),
    C: [...color],
    F: PRINTED,
    Open: false,
    AP: { N: context.register(context.stream(drawing.join("\n"), form(box))) },
  })
  page.node.addAnnot(context.register(annotation))
  return box
}

type Box = [number, number, number, number]

const form = (box: Box) => ({ Type: "XObject", Subtype: "Form", FormType: 1, BBox: box })

/** Keeps every character, whatever the document's own encoding. */
const textString = (text: string, maxLength: number) => PDFHexString.fromText(text.slice(0, maxLength))

const pdfDate = (date: Date): string => `D:${date.toISOString().slice(0, 19).replace(/\D/g, "")}Z`

/** A line of a stroke in the space of the text. */
export const stroke = ({ x0, x1, size }: MatchLine, color: string, y: number): string =>
  `${color} RG ${shortNumber(Math.max(0.6, 0.06 * size))} w ${numbers(x0, y)} m ${numbers(x1, y)} l S`
