import { countOf } from "../../../common/countOf.ts"
import { messageOf } from "../../../common/failure.ts"
import {
  areBeside,
  beginsRow,
  changed,
  type Draft,
  draftOf,
  draftText,
  endsRow,
  isLast,
  isRequired,
  type Place,
  placesOf,
} from "./draft.ts"
import { FILLED, GONE, withMergeNumbers, withoutEmptiedRows, withoutFilled } from "./emptiedRows.ts"
import { type Model, modelOf, modelOfStyle, planInsertion } from "./newParagraph.ts"
import { type Insertion, planRow } from "./newRow.ts"
import { numbersOf } from "./numbers.ts"
import { openPackage, PackageTexts } from "./package.ts"
import { type Paragraph, parsePart, SECTION_END } from "./paragraphs.ts"
import { planReplace } from "./replacement.ts"
import { isTracking, planTrackedParagraphDelete, type Revision, revisionFor } from "./revisions.ts"
import { applySplices, type Splice } from "./splices.ts"
import { styleBelow } from "./styles.ts"
import { planUnitEdits, textIn } from "./unitEdits.ts"
import { findRanges, type TextRange } from "./wording.ts"

/** Replaces wording, or inserts or deletes a paragraph. */
export interface DocxEditOp {
  readonly find?: string | undefined
  readonly replace?: string | undefined
  readonly all?: boolean | undefined
  readonly paragraph?: number | undefined
  readonly insert_after?: string | undefined
  readonly insert_before?: string | undefined
  /** The paragraph that a new one looks like. */
  readonly like?: number | undefined
  readonly delete?: boolean | undefined
}

export interface DocxEditOptions {
  /** As the document is set, when it isn't given. */
  readonly trackChanges?: boolean | undefined
  readonly author?: string | undefined
  readonly date?: Date | undefined
}

export interface DocxEditResult {
  readonly applied: readonly AppliedEdit[]
  readonly notes: readonly string[]
  /** The new file. */
  readonly document: Uint8Array
}

interface AppliedEdit {
  readonly op: "replace" | "insert_after" | "insert_before" | "delete_paragraph"
  readonly paragraph?: number
  readonly replacements?: number
  readonly tracked: boolean
}

const MAX_REPLACEMENTS = 500
const MAX_AUTHOR = 120

/** Applies the edits in their order, each to what the ones before it have made. Throws when one of them cannot be. */
export function editDocx(
  document: Uint8Array,
  edits: readonly DocxEditOp[],
  options: DocxEditOptions = {},
): DocxEditResult {
  if (!Array.isArray(edits) || edits.length === 0)
    throw new Error("`edits` must be a non-empty array of edit operations.")
  const pack = openPackage(document)
  const texts = new PackageTexts(pack)
  const source = withMergeNumbers(pack.xml)
  const part = parsePart(source)
  const revision = revisionFor(part, {
    tracked: options.trackChanges ?? isTracking(texts),
    author: (options.author || "Pelmora").slice(0, MAX_AUTHOR),
    date: (options.date ?? new Date()).toISOString().replace(/\.\d+Z$/, "Z"),
  })
  let draft = draftOf(source, part)
  /** The document before each deletion that follows another change. */
  const formers: string[] = []
  const applied: AppliedEdit[] = []
  const notes = new Set<string>()
  const emptied = new Set<string>()
  const left = edits.map((one) => one ?? {})
  for (let edit = left.shift(), isDeleting = false; edit; edit = left.shift()) {
    if (edit.delete === true && !isDeleting) formers.push(withoutFilled(draftText(draft)))
    isDeleting = edit.delete === true
    const label = `edits[${applied.length}]`
    const note = (text: string) => notes.add(`${label}: ${text}`)
    const noteEmptied = (text: string) => emptied.add(`${label}: ${text}`)
    const editing = { label, revision, texts, note, noteEmptied }
    const edited = insertRow(draft, edit, editing) ?? applyEdit(draft, edit, editing)
    if (keepReadingOrder(draft, edited.draft, edit, left)) notes.add(SEVERAL_TEXTS)
    draft = edited.draft
    applied.push(edited.applied)
  }
  const edited = draftText(draft)
  const filled = withoutFilled(edited)
  if (filled !== edited)
    notes.add("the empty paragraphs of filled cells are gone; call read_docx for the numbers as they now are")
  const { xml, isClean, hasMoved } = withoutEmptiedRows(filled, formers, revision)
  if (hasMoved) notes.add("a merged cell began in a deleted table row; it now begins in the next one, with its text")
  texts.write(pack.main, xml)
  return { applied, notes: [...notes, ...(isClean ? [] : emptied)], document: texts.pack() }
}

interface Editing {
  /** Names the edit in what is told of it. */
  readonly label: string
  readonly revision: Revision
  readonly texts: PackageTexts
  readonly note: (text: string) => void
  /** For what is only true when the row of the paragraph doesn't go too. */
  readonly noteEmptied: (text: string) => void
}

interface Edited {
  readonly draft: Draft
  readonly applied: AppliedEdit
}

/** Says which edit a failure is about. */
function told<T>(label: string, plan: () => T): T {
  try {
    return plan()
  } catch (error) {
    throw new Error(`${label}: ${messageOf(error)}`)
  }
}

const insertionOf = (edit: DocxEditOp): Insertion | undefined =>
  edit.delete === true
    ? undefined
    : (["insert_after", "insert_before"] as const).find((name) => typeof edit[name] === "string")

/** Whether the place is the last one of a table row, or the first. */
const isBesideRow = (draft: Draft, place: Place, op: Insertion): boolean =>
  (op === "insert_after" ? endsRow : beginsRow)(draft, place)

/** Adds a table row when that is what an edit means: a text with a tab between its cells, beside a row. */
function insertRow(draft: Draft, edit: DocxEditOp, { label, revision, note }: Editing): Edited | undefined {
  const op = insertionOf(edit)
  const texts = op ? edit[op]!.split("\t") : []
  const place = placesOf(draft)[Number(edit.paragraph ?? Number.NaN)]
  if (!op || texts.length < 2 || !place || !isBesideRow(draft, place, op)) return undefined
  const xml = draftText(draft)
  const { paragraphs } = parsePart(xml)
  const row = told(label, () => planRow(xml, paragraphs, paragraphs[place.index]!, op, texts, revision))
  if (!row) return undefined
  note(`added as a new table row: ${row.seen.join(" | ")}`)
  const after = applySplices(xml, [row.splice])
  return {
    draft: draftOf(after, parsePart(after)),
    applied: { op, paragraph: place.index, tracked: revision.tracked },
  }
}

const SEVERAL_TEXTS =
  "several texts stand as paragraphs in one cell of a table row. For a new row, insert one text with a tab between its cells"

/**
 * In a table, texts beside the same paragraph are meant to be read as they are given, so each one stands behind the one
 * before. Answers whether the next one goes into the same cell at the edge of a row.
 */
function keepReadingOrder(before: Draft, after: Draft, edit: DocxEditOp, left: DocxEditOp[]): boolean {
  const op = insertionOf(edit)
  const places = op ? placesOf(before) : []
  const place = places[Number(edit.paragraph)]
  if (!op || !place?.paragraph.cell) return false
  const added = placesOf(after).length - places.length
  for (const [index, next] of left.entries()) {
    if (next.paragraph !== edit.paragraph || insertionOf(next) !== op) break
    left[index] = { ...next, paragraph: place.index + added }
  }
  const [next] = left
  return (
    added === 1 && next?.paragraph === place.index + 1 && insertionOf(next) === op && isBesideRow(before, place, op)
  )
}

const isEmpty = ({ text, holds }: Paragraph): boolean => text === "" && holds.size === 0

function applyEdit(draft: Draft, edit: DocxEditOp, editing: Editing): Edited {
  const { label, revision, texts } = editing
  const places = placesOf(draft)
  if (edit.delete === true)
    return deleteParagraph(draft, places, choose(places, edit.paragraph, label, "a paragraph delete"), editing)
  const op = insertionOf(edit)
  if (!op) return replaceWording(draft, places, edit, editing)

  const place = choose(places, edit.paragraph, label, "a paragraph insert")
  if (place.paragraph.isCovered)
    throw new Error(
      `${label}: paragraph ${place.index} stands in a table cell that the merged one above covers, so nobody would see the text. Insert it in that one; for a new row, insert one text with a tab between its cells.`,
    )
  const given = edit.like === undefined || edit.like === null ? undefined : choose(places, edit.like, label, "`like`")
  const model =
    given || op === "insert_before" ? modelAt(draft, given ?? place) : modelBelow(draft, places, place, texts)
  const isAtEnd = isLast(draft, place)
  const isFilled = op === "insert_after" && !revision.tracked && isEmpty(place.paragraph) && isRequired(draft, place)
  return {
    draft: changed(draft, place, (xml, one, units) => [
      ...(isFilled ? insertion(one.start + "<w:p".length, FILLED) : []),
      ...planInsertion(xml, one, units, op, edit[op]!, model, revision, isAtEnd),
    ]),
    applied: { op, paragraph: place.index, tracked: revision.tracked },
  }
}

const modelAt = (draft: Draft, { stretch, paragraph }: Place): Model => modelOf(draft[stretch]!.xml, paragraph)

/** Below a heading stands no other one, but text as it stands below the headings of its kind. */
function modelBelow(draft: Draft, places: readonly Place[], place: Place, texts: PackageTexts): Model {
  const styles = texts.readRelated("styles")
  const { style } = place.paragraph
  const below = styleBelow(style, styles)
  if (!below) return modelAt(draft, place)
  const xml = draftText(draft)
  const numbers = below.isHeading ? numbersOf(texts, xml, parsePart(xml).paragraphs) : []
  const isText = ({ paragraph, index }: Place): boolean => {
    const [heading, number] = [numbers[index - 1], numbers[index]]
    // Clauses count on from the number of their heading, other lists don't.
    const isClause = !!heading && number !== heading && !!number?.startsWith(heading)
    const hasText = paragraph.text.trim() !== "" && !paragraph.cell && !styleBelow(paragraph.style, styles)?.isHeading
    return hasText && (number === undefined || isClause)
  }
  const alike = below.isHeading ? [place, ...places.filter(({ paragraph }) => paragraph.style === style)] : []
  const found = alike.flatMap(({ index }) => places[index + 1] ?? []).find(isText)
  return found ? modelAt(draft, found) : modelOfStyle(place.paragraph, below.style)
}

/**
 * The end of a section stays with its paragraph. The start or end of a field that goes on in other paragraphs, as a table
 * of contents does, moves to the one beside it, so that the field is whole until its last paragraph goes.
 */
function deleteParagraph(
  draft: Draft,
  places: readonly Place[],
  place: Place,
  { revision, note, noteEmptied }: Editing,
): Edited {
  const { selfClosed, holds, fieldStarts, fieldEnds } = place.paragraph
  const tracked = revision.tracked && !selfClosed
  const [before, after] = [places[place.index - 1], places[place.index + 1]]
  const cannotMove = (marks: readonly unknown[], first?: Place, second?: Place): boolean =>
    marks.length > 0 && (tracked || !areBeside(draft, first, second))
  const keepsField = cannotMove(fieldStarts, place, after) || cannotMove(fieldEnds, before, place)
  const isAlone = !tracked && isRequired(draft, place)
  const reason =
    (holds.has(SECTION_END) && "it ends a section") ||
    (keepsField && "a field, such as a table of contents, begins or ends there") ||
    (isAlone && "nothing else stands in its place")
  if (reason) {
    const tell = isAlone ? noteEmptied : note
    tell(`paragraph ${place.index} is now empty; it stays, since ${reason}`)
  }
  if (tracked) {
    const edited = changed(draft, place, (xml, paragraph) => [
      ...insertion(paragraph.start + "<w:p".length, GONE),
      ...planTrackedParagraphDelete(xml, paragraph, revision),
    ])
    return { draft: edited, applied: { op: "delete_paragraph", paragraph: place.index, tracked } }
  }

  const { xml: source } = draft[place.stretch]!
  const [starts, ends] = [fieldStarts, fieldEnds].map((marks) =>
    marks.map(({ start, end }) => `<w:r>${source.slice(start, end)}</w:r>`).join(""),
  )
  let edited = draft
  if (starts && !reason)
    edited = changed(edited, after!, (_, { pPr, innerStart }) => insertion(pPr?.end ?? innerStart, starts))
  edited = changed(edited, place, (xml, { start, end, pPr }) => {
    const properties = pPr ? xml.slice(pPr.start, pPr.end) : ""
    return [{ start, end, text: reason ? `<w:p${isAlone ? GONE : ""}>${properties}${ends}${starts}</w:p>` : "" }]
  })
  if (ends && !reason) edited = changed(edited, before!, (_, { end }) => insertion(end - "</w:p>".length, ends))
  return { draft: edited, applied: { op: "delete_paragraph", paragraph: place.index, tracked } }
}

const insertion = (at: number, text: string): Splice[] => [{ start: at, end: at, text }]

function choose(places: readonly Place[], given: number | undefined, label: string, why: string): Place {
  const found = given === undefined || given === null ? undefined : places[Number(given)]
  if (found) return found
  throw new Error(
    `${label}: ${why} needs a valid \`paragraph\` index (0-${places.length - 1}); got ${JSON.stringify(given) ?? "nothing"}. Call read_docx to see the indices.`,
  )
}

function replaceWording(draft: Draft, places: readonly Place[], edit: DocxEditOp, editing: Editing): Edited {
  const { label, revision, texts, note } = editing
  const { find, replace } = edit
  if (!find)
    throw new Error(
      `${label}: an edit needs \`find\` (with \`replace\`), or \`insert_after\`/\`insert_before\`, or \`delete: true\`.`,
    )
  if (replace === undefined || replace === null)
    throw new Error(`${label}: \`replace\` is required alongside \`find\` (use "" to delete the text).`)

  const isScoped = edit.paragraph !== undefined && edit.paragraph !== null
  const all = edit.all === true
  const matches = matchesIn(isScoped ? [choose(places, edit.paragraph, label, "a scoped replace")] : places, find)
  // A name also stands in the letterhead, and some words only there.
  const others = isScoped || (matches.length > 0 && !all) ? [] : matchesBeside(texts, find)
  const beside = others.reduce((count, other) => count + other.matches.length, 0)
  if (matches.length + beside === 0)
    throw new Error(
      `${label}: \`find\` text not found${isScoped ? ` in paragraph ${edit.paragraph}` : ""}. Text is matched per paragraph — run read_docx and copy the wording from the paragraph you mean (whitespace differences are tolerated, but the words must match).`,
    )
  if (beside > 1 && !all)
    throw new Error(
      `${label}: \`find\` matches ${beside} places in headers, footers or notes. Extend \`find\` with surrounding words to make it unique, or pass \`all: true\` to change every occurrence.`,
    )
  if (matches.length > 1 && !all) {
    const shown = matches.slice(0, 6).map(({ place }) => place.index)
    throw new Error(
      `${label}: \`find\` matches ${matches.length} places (paragraphs ${shown.join(", ")}${matches.length > 6 ? ", …" : ""}). Add \`paragraph\` to target one, or pass \`all: true\` to change every occurrence. Extend \`find\` with surrounding words only when it stands twice in that paragraph.`,
    )
  }

  const chosen = matches.slice(0, MAX_REPLACEMENTS)
  if (matches.length > chosen.length) note(`stopped after ${MAX_REPLACEMENTS} replacements`)
  if (beside > 0) note(`replaced in headers, footers or notes: ${countOf(beside, "place")}`)
  for (const { part, draft: other, matches: found } of others)
    texts.write(part, draftText(replaceMatches(other, found, replace, part, editing)))
  return {
    draft: replaceMatches(draft, chosen, replace, texts.main, editing),
    applied: {
      op: "replace",
      ...(!isScoped && !all && chosen[0] && { paragraph: chosen[0].place.index }),
      replacements: chosen.length + beside,
      tracked: revision.tracked,
    },
  }
}

interface Match {
  readonly place: Place
  readonly range: TextRange
}

const matchesIn = (places: readonly Place[], find: string): Match[] =>
  places.flatMap((place) => findRanges(place.paragraph.text, find).map((range) => ({ place, range })))

/** In the parts that have no numbers for their paragraphs. */
const matchesBeside = (texts: PackageTexts, find: string) =>
  texts.besideBody
    .map((part) => {
      const xml = texts.read(part)
      const draft = draftOf(xml, parsePart(xml))
      return { part, draft, matches: matchesIn(placesOf(draft), find) }
    })
    .filter(({ matches }) => matches.length > 0)

function replaceMatches(
  draft: Draft,
  matches: readonly Match[],
  replace: string,
  part: string,
  { label, revision, texts, note }: Editing,
): Draft {
  const around = { texts, part, tracked: revision.tracked, isDeletion: !replace.trim(), note }
  let edited = draft
  // From the last to the first, so that the places before a replacement hold and no new text is searched.
  for (const { place, range } of matches.toReversed()) {
    let former: readonly string[] = []
    edited = told(label, () =>
      changed(edited, place, (xml, paragraph, units) => {
        former = units.map((unit) => textIn(paragraph, unit))
        return planReplace(xml, paragraph, units, range, replace, revision, note)
      }),
    )
    if (former.length > 0)
      edited = changed(edited, place, (xml, paragraph, units) => planUnitEdits(xml, paragraph, units, former, around))
  }
  return edited
}
