import { changed, type Draft, draftOf, draftText, isLast, isRequired, type Place, placesOf } from "./draft.ts"
import { planInsertion } from "./newParagraph.ts"
import { openPackage, writePackage } from "./package.ts"
import { parsePart } from "./paragraphs.ts"
import { planReplace } from "./replacement.ts"
import { planTrackedParagraphDelete, type Revision, revisionFor } from "./revisions.ts"
import { findRanges } from "./wording.ts"

/** Replaces wording, or inserts or deletes a paragraph. */
export interface DocxEditOp {
  readonly find?: string | undefined
  readonly replace?: string | undefined
  readonly all?: boolean | undefined
  readonly paragraph?: number | undefined
  readonly insert_after?: string | undefined
  readonly insert_before?: string | undefined
  readonly delete?: boolean | undefined
}

export interface DocxEditOptions {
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
  const part = parsePart(pack.xml)
  const revision = revisionFor(part, {
    tracked: options.trackChanges === true,
    author: (options.author || "Pelmora").slice(0, MAX_AUTHOR),
    date: (options.date ?? new Date()).toISOString().replace(/\.\d+Z$/, "Z"),
  })
  let draft = draftOf(pack.xml, part)
  const applied: AppliedEdit[] = []
  const notes: string[] = []
  for (const [index, edit] of edits.entries()) {
    const label = `edits[${index}]`
    const edited = applyEdit(draft, edit ?? {}, label, revision)
    draft = edited.draft
    applied.push(edited.applied)
    notes.push(...(edited.notes ?? []).map((note) => `${label}: ${note}`))
  }
  return { applied, notes, document: writePackage(pack, draftText(draft)) }
}

interface Edited {
  readonly draft: Draft
  readonly applied: AppliedEdit
  readonly notes?: readonly string[]
}

function applyEdit(draft: Draft, edit: DocxEditOp, label: string, revision: Revision): Edited {
  const places = placesOf(draft)
  if (edit.delete === true) return deleteParagraph(draft, choose(places, edit, label, "a paragraph delete"), revision)
  const op = (["insert_after", "insert_before"] as const).find((name) => typeof edit[name] === "string")
  if (!op) return replaceWording(draft, places, edit, label, revision)

  const place = choose(places, edit, label, "a paragraph insert")
  const isAtEnd = isLast(draft, place)
  return {
    draft: changed(draft, place, (xml, one) => planInsertion(xml, one, op, edit[op]!, revision, isAtEnd)),
    applied: { op, paragraph: place.index, tracked: revision.tracked },
  }
}

function deleteParagraph(draft: Draft, place: Place, revision: Revision): Edited {
  const tracked = revision.tracked && !place.paragraph.selfClosed
  const leavesEmpty = isRequired(draft, place)
  const edited = changed(draft, place, (xml, paragraph) => {
    if (tracked) return planTrackedParagraphDelete(xml, paragraph, revision)
    const { start, end, pPr } = paragraph
    return [{ start, end, text: leavesEmpty ? `<w:p>${pPr ? xml.slice(pPr.start, pPr.end) : ""}</w:p>` : "" }]
  })
  return { draft: edited, applied: { op: "delete_paragraph", paragraph: place.index, tracked } }
}

function choose(places: readonly Place[], { paragraph: given }: DocxEditOp, label: string, why: string): Place {
  const found = given === undefined || given === null ? undefined : places[Number(given)]
  if (found) return found
  throw new Error(
    `${label}: ${why} needs a valid \`paragraph\` index (0-${places.length - 1}); got ${JSON.stringify(given) ?? "nothing"}. Call read_docx to see the indices.`,
  )
}

function replaceWording(
  draft: Draft,
  places: readonly Place[],
  edit: DocxEditOp,
  label: string,
  revision: Revision,
): Edited {
  const { find, replace } = edit
  if (!find)
    throw new Error(
      `${label}: an edit needs \`find\` (with \`replace\`), or \`insert_after\`/\`insert_before\`, or \`delete: true\`.`,
    )
  if (replace === undefined || replace === null)
    throw new Error(`${label}: \`replace\` is required alongside \`find\` (use "" to delete the text).`)

  const isScoped = edit.paragraph !== undefined && edit.paragraph !== null
  const scope = isScoped ? [choose(places, edit, label, "a scoped replace")] : places
  const matches = scope.flatMap((place) => findRanges(place.paragraph.text, find).map((range) => ({ place, range })))
  if (matches.length === 0)
    throw new Error(
      `${label}: \`find\` text not found${isScoped ? ` in paragraph ${edit.paragraph}` : ""}. Text is matched per paragraph — run read_docx and copy the wording from the paragraph you mean (whitespace differences are tolerated, but the words must match).`,
    )
  const all = edit.all === true
  if (matches.length > 1 && !all) {
    const shown = matches.slice(0, 6).map(({ place }) => place.index)
    throw new Error(
      `${label}: \`find\` matches ${matches.length} places (paragraphs ${shown.join(", ")}${matches.length > 6 ? ", …" : ""}). Add \`paragraph\` to target one, extend \`find\` with surrounding words to make it unique, or pass \`all: true\` to change every occurrence.`,
    )
  }

  const chosen = matches.slice(0, MAX_REPLACEMENTS)
  let edited = draft
  // From the last to the first, so that the places before a replacement hold and no new text is searched.
  for (const { place, range } of chosen.toReversed())
    edited = changed(edited, place, (xml, paragraph) => planReplace(xml, paragraph, range, replace, revision))
  const notes = matches.length > chosen.length ? [`stopped after ${MAX_REPLACEMENTS} replacements`] : []
  const { index } = chosen[0]!.place
  return {
    draft: edited,
    applied: {
      op: "replace",
      ...(!isScoped && !all && { paragraph: index }),
      replacements: chosen.length,
      tracked: revision.tracked,
    },
    notes,
  }
}
