import { isRecord, textOf } from "./json.ts"
import { mergeTexts } from "./mergeTexts.ts"

export const isSame = (a: unknown, b: unknown): boolean =>
  a === b || (typeof a === "object" && typeof b === "object" && JSON.stringify(a) === JSON.stringify(b))

/** The same, without writing out long texts at every key press. */
export const isSameForm = <Form extends object>(one: Form, other: Form): boolean =>
  (Object.keys({ ...one, ...other }) as (keyof Form)[]).every((field) => isSame(one[field], other[field]))

/** What people write, and not choose. */
const TEXTS = new Set([
  ...["content", "description", "firstPrompt", "goal", "instructions", "mission", "name", "prompt"],
  ...["sharedInstructions", "stopCondition", "stopWhen", "systemPrompt", "tags", "text", "title"],
])
const LINES = new Set(["name", "tags", "title"])

/**
 * A record that somebody edits and that others have saved meanwhile, in one: the changes of both, field by field. Texts
 * that both have changed keep the words of both; of other fields the saved one counts, and is seen in the form.
 */
export function mergeEdits<Form extends object>(from: Form, theirs: Form, ours: Form): Form {
  const fields = new Set([...Object.keys(theirs), ...Object.keys(ours)]) as Set<keyof Form & string>
  const merged = [...fields].map((field) => [field, mergeField(field, from[field], theirs[field], ours[field])])
  return Object.fromEntries(merged) as Form
}

function mergeField(field: string, from: unknown, theirs: unknown, ours: unknown): unknown {
  if (isSame(ours, from)) return theirs
  if (isSame(theirs, from) || isSame(theirs, ours)) return ours
  if (TEXTS.has(field) && !Array.isArray(theirs)) return mergeWritten(field, textOf(from), textOf(theirs), textOf(ours))
  if (isListed(theirs) && isListed(ours)) return mergeLists(isListed(from) ? from : [], theirs, ours)
  if (isRecord(from) && isRecord(theirs) && isRecord(ours)) return mergeEdits(from, theirs, ours)
  return theirs
}

function mergeWritten(field: string, from: string, theirs: string, ours: string): string {
  // Files drop the blank lines around a text, which is nobody's change.
  if (theirs.trim() === from.trim()) return ours
  // One has gone on from what the other has saved.
  const [shorter, longer] = theirs.length < ours.length ? [theirs.trimEnd(), ours] : [ours.trimEnd(), theirs]
  if (shorter.startsWith(from) && longer.startsWith(shorter)) return longer
  const merged = mergeTexts(from, theirs, ours)
  return LINES.has(field) ? merged.replaceAll("\n", " ") : merged
}

interface Listed {
  readonly id: string
}

const isListed = (value: unknown): value is readonly Listed[] =>
  Array.isArray(value) && value.every((item) => isRecord(item) && typeof item.id === "string")

/** In our order. What one has removed is gone, unless the other has worked on it. */
function mergeLists(from: readonly Listed[], theirs: readonly Listed[], ours: readonly Listed[]): readonly Listed[] {
  const find = (list: readonly Listed[], { id }: Listed) => list.find((item) => item.id === id)
  const merged = ours.flatMap((item) => {
    const [before, their] = [find(from, item), find(theirs, item)]
    if (their) return [mergeEdits(before ?? their, their, item)]
    return before && isSame(before, item) ? [] : [item]
  })
  for (const [place, their] of theirs.entries()) {
    const before = find(from, their)
    if (find(ours, their) || (before && isSame(before, their))) continue
    const neighbour = theirs[place - 1]
    merged.splice(neighbour ? merged.findIndex(({ id }) => id === neighbour.id) + 1 : 0, 0, their)
  }
  return merged
}
