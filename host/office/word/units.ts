import { xmlDecode } from "../xml.ts"
import { findCloseIdx, type Tag } from "./tags.ts"

export interface Extent {
  readonly start: number
  readonly end: number
}

/** Text with a purpose of its own: what a program fills in, a link, the answer in a form. */
export interface Unit extends Extent {
  readonly kind: "field" | "link" | "control"
  /** Its text stands between these. */
  readonly innerStart: number
  readonly innerEnd: number
  /** What a field is filled with, the start tag of a link, the properties of a control. */
  readonly code: string
  /** The elements that make a field of its text. */
  readonly marks: readonly Extent[]
}

export const isLink = ({ kind, code }: Unit): boolean => kind === "link" || /^\s*HYPERLINK\s/i.test(code)

type OpenUnit = { -readonly [Field in keyof Unit]: Unit[Field] } & { marks: Extent[] }

const kinds: Readonly<Record<string, Unit["kind"]>> = {
  "w:fldSimple": "field",
  "w:hyperlink": "link",
  "w:sdt": "control",
}

export const FIELD_STEP = /\sw:fldCharType="(\w+)"/
const FIELD_CODE = /\sw:instr="([^"]*)"/

/** All of a part, in the order of their starts. A field over several paragraphs, as a table of contents, is none. */
export function unitsIn(xml: string, tags: readonly Tag[]): Unit[] {
  const units: Unit[] = []
  const open: OpenUnit[] = []
  const fields: OpenUnit[] = []
  for (const [at, tag] of tags.entries()) {
    const { name, start, end, closing, selfClosing } = tag
    const kind = kinds[name]
    if (kind && !selfClosing) {
      if (!closing) {
        const written = xml.slice(start, end)
        const code = kind === "field" ? xmlDecode(FIELD_CODE.exec(written)?.[1] ?? "") : written
        open.push({ kind, start, end, innerStart: end, innerEnd: end, code, marks: [{ start, end }] })
      } else if (open.at(-1)?.kind === kind) {
        const unit = open.pop()!
        unit.end = end
        if (kind !== "control") unit.innerEnd = start
        unit.marks.push({ start, end })
        units.push(unit)
      }
      continue
    }
    const control = open.at(-1)
    const field = fields.at(-1)
    switch (name) {
      case "w:p":
        if (closing) fields.length = 0
        break
      case "w:sdtPr":
        if (control && !closing) control.code = xml.slice(start, extentOf(tags, at).end)
        break
      case "w:sdtContent":
        if (control && closing) control.innerEnd = start
        else if (control) control.innerStart = end
        break
      case "w:rt": {
        // The reading above a name, which doesn't fit another one.
        const close = closing ? -1 : findCloseIdx(tags, at, name)
        if (close < 0 || !tags[close + 1]) break
        const base = extentOf(tags, close + 1)
        const reading = { start: end, end: tags[close]!.start }
        units.push({
          kind: "field",
          start,
          end: base.end,
          innerStart: base.start,
          innerEnd: base.end,
          code: "",
          marks: [reading],
        })
        break
      }
      case "w:instrText":
      case "w:t": {
        // Before its result a field has a code, in which other fields can stand.
        if (closing || !field || field.innerStart >= 0) break
        const extent = extentOf(tags, at)
        field.marks.push(extent)
        if (name === "w:instrText") field.code += xmlDecode(xml.slice(end, extent.end).replace(/<[^>]*>$/, ""))
        break
      }
      case "w:fldChar": {
        if (closing) break
        const extent = extentOf(tags, at)
        const step = FIELD_STEP.exec(xml.slice(start, end))?.[1]
        if (step === "begin")
          fields.push({ ...extent, kind: "field", innerStart: -1, innerEnd: -1, code: "", marks: [extent] })
        else if (field) {
          field.marks.push(extent)
          if (step === "separate") field.innerStart = extent.end
          else {
            fields.pop()
            const around = fields.at(-1)
            if (around && around.innerStart < 0) around.marks.push(...field.marks)
            else if (field.innerStart >= 0) units.push({ ...field, end: extent.end, innerEnd: extent.start })
          }
        }
      }
    }
  }
  return units.sort((a, b) => a.start - b.start)
}

export function extentOf(tags: readonly Tag[], at: number): Extent {
  const { name, start, end } = tags[at]!
  const close = findCloseIdx(tags, at, name)
  return { start, end: close < 0 ? end : tags[close]!.end }
}
