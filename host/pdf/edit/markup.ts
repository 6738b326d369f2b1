import { countOf } from "../../../common/countOf.ts"
import type { MatchLine } from "../text/findOnPage.ts"
import { bounds } from "../text/findOnPage.ts"
import { addMarkup, addNote, MAX_CONTENTS, type Mark, type Note, stroke } from "./annotations.ts"
import { toColor } from "./colors.ts"
import { numbers, pointOf, viewOf } from "./drawing.ts"
import { listed, type Operation } from "./operation.ts"
import type { EditedPage, PdfEditing } from "./pdfEditing.ts"
import { Refusal } from "./refusal.ts"

interface MarkupKind extends Pick<Mark, "subtype" | "draw"> {
  readonly color: string
}

export const highlight = markup("highlight", {
  subtype: "Highlight",
  color: "yellow",
  draw: ({ x0, x1, y0, y1 }, color) => `${color} rg ${numbers(x0, y0, x1 - x0, y1 - y0)} re f`,
})
export const underline = markup("underline", {
  subtype: "Underline",
  color: "red",
  draw: (line, color) => stroke(line, color, line.baseline - 0.14 * line.size),
})
const strike: MarkupKind = {
  subtype: "StrikeOut",
  color: "red",
  draw: (line: MatchLine, color) => stroke(line, color, line.baseline + 0.26 * line.size),
}
export const strikeout = markup("strikeout", strike)
export const strikethrough = markup("strikethrough", strike)

function markup(name: string, { subtype, color: usual, draw }: MarkupKind): Operation {
  return async (editing, edit) => {
    const color = toColor(edit.color, usual)
    const hits = await editing.locate(edit)
    const opacity = subtype === "Highlight" ? edit.opacity || 0.4 : 1
    const { note: contents = "" } = edit
    tellOfCut(editing, contents)
    for (const { page, lines: rects } of hits) {
      const mark = { subtype, rects, color, opacity, contents, author: editing.author, draw }
      addMarkup(editing.document, page.page, mark)
      editing.marked.add(page)
      editing.change(page)
    }
    const pages = `${hits.length === 1 ? "page" : "pages"} ${listed(editing.numbersOf(hits))}`
    return `${name} on ${countOf(hits.length, "place")} (${pages})`
  }
}

const FROM_EDGE = 40

export const note: Operation = async (editing, edit) => {
  const contents = edit.text || edit.note || ""
  if (!contents.trim()) throw new Refusal("`text` must be the comment to leave.")
  tellOfCut(editing, contents)
  const color = toColor(edit.color, "yellow")
  const look = { contents, author: editing.author, color }

  if (edit.find) {
    const hits = await editing.locate(edit)
    for (const { page, lines } of hits) {
      const { width, toPage, fromPage } = viewOf(page.page)
      const [left, , , top] = bounds(lines)
      // In the right margin, level with the words.
      const { y } = fromPage({ x: left, y: top })
      const place = toPage({ x: Math.max(8, width - 26), y: y + 6 })
      leaveNote(editing, page, { ...look, ...place })
    }
    return `note on ${countOf(hits.length, "place")}`
  }

  const page = editing.pageAt(edit.page, `give either \`find\` or a \`page\` between 1 and ${editing.pages.length}.`)
  const { width, height, toPage } = viewOf(page.page)
  const place = pointOf(edit.at) ?? toPage({ x: width - FROM_EDGE, y: height - FROM_EDGE })
  leaveNote(editing, page, { ...look, ...place })
  return `note on page ${edit.page}`
}

function tellOfCut(editing: PdfEditing, contents: string): void {
  if (contents.length <= MAX_CONTENTS) return
  editing.notes.push(
    `The comment ends after its first ${MAX_CONTENTS} characters, since one holds no more: leave the other ${contents.length - MAX_CONTENTS} in a second one.`,
  )
}

function leaveNote(editing: PdfEditing, page: EditedPage, note: Note): void {
  const box = addNote(editing.document, page.page, note)
  editing.marked.add(page)
  editing.change(page, { box, kind: "asked" })
}
