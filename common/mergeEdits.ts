import { isRecord, listOf, textOf } from "./json.ts"
import { mergeLists, mergeValues } from "./mergeLists.ts"
import { mergeTexts } from "./mergeTexts.ts"

/**
 * Every field of a form that can hold any text; the type check of `useUnsaved` names one that is missing. What people
 * write keeps the words of both. What is chosen, or made by the application, would make no sense in parts.
 */
const fields = {
  texts: [
    ...["body", "content", "description", "expected", "firstPrompt", "goal", "handoffPrompt"],
    ...["instructions", "message", "mission", "prompt", "sharedInstructions", "stopCondition", "stopWhen"],
    ...["systemPrompt", "text", "typed", "whenToUse"],
  ],
  lines: ["name", "tags", "title"],
  chosen: [
    ...["accent", "artifactId", "attachedApps", "chatId", "dates", "disabledReason", "editIds", "endAt"],
    ...["folder", "icon", "id", "liveChatId", "memoryVaultIds", "model", "outputFile", "outputVar", "path"],
    ...["projectId", "readIds", "runAt", "runningPage", "runningRunId", "scope", "scopeName", "size"],
    ...["sourceChatId", "stateFile", "synthesizeModel", "time", "toolkit", "trigger_type"],
  ],
} as const

const texts: ReadonlySet<string> = new Set(fields.texts)
const lines: ReadonlySet<string> = new Set(fields.lines)

/** The names of fields in a form, and in the records that it holds, that can hold any text. */
type TextFieldsOf<Value> = Value extends readonly (infer Element)[]
  ? TextFieldsOf<Element>
  : Value extends object
    ? {
        [Name in keyof Value & string]-?: HoldsText<Value[Name]> extends true ? Name : TextFieldsOf<Value[Name]>
      }[keyof Value & string]
    : never
type HoldsText<Value> = string extends Value ? true : readonly string[] extends Value ? true : false

type MissingIn<Form> = Exclude<TextFieldsOf<Form>, (typeof fields)[keyof typeof fields][number]>

/** A form of which it is known what people write in it. */
export type KnownForm<Form> = [MissingIn<Form>] extends [never]
  ? unknown
  : { readonly isMissingInMergeEdits: MissingIn<Form> }

/**
 * A record that somebody edits and that others have saved meanwhile, in one: the changes of both, field by field. Texts
 * that both have changed keep the words of both; of other fields the saved one counts, and is seen in the form.
 */
export function mergeEdits<Form extends object>(from: Form, theirs: Form, ours: Form): Form {
  const names = new Set([...Object.keys(theirs), ...Object.keys(ours)]) as Set<keyof Form & string>
  const merged = [...names].map((name) => {
    const [before, their, our] = [from[name], theirs[name], ours[name]]
    // Files drop the blank lines around a text, which is nobody's change.
    if (typeof before === "string" && typeof their === "string" && before.trim() === their.trim()) return [name, our]
    return [name, mergeValues<unknown>(our, their, before, () => mergeField(name, before, their, our))]
  })
  return Object.fromEntries(merged) as Form
}

function mergeField(name: string, from: unknown, theirs: unknown, ours: unknown): unknown {
  if (isListed(theirs) && isListed(ours))
    return mergeLists(ours, theirs, isListed(from) ? from : [], (our, their, before) =>
      mergeEdits(before ?? their, their, our),
    )
  if (isRecord(from) && isRecord(theirs) && isRecord(ours)) return mergeEdits(from, theirs, ours)
  if (!texts.has(name) && !lines.has(name)) return theirs
  if (!Array.isArray(theirs) || !Array.isArray(ours))
    return mergeWritten(name, textOf(from), textOf(theirs), textOf(ours))
  if (lines.has(name)) return mergeLists<string>(ours, theirs, listOf(from) as readonly string[])
  // The answers to several questions, by their places.
  const longer = theirs.length > ours.length ? theirs : ours
  return longer.map((_, at) => mergeWritten(name, textOf(listOf(from)[at]), textOf(theirs[at]), textOf(ours[at])))
}

function mergeWritten(name: string, from: string, theirs: string, ours: string): string {
  // One has gone on from what the other has saved.
  const saved = theirs.trimEnd()
  if (saved.startsWith(from) && ours.startsWith(saved)) return ours
  if (ours.startsWith(from) && theirs.startsWith(ours) && endsWord(ours, theirs)) return theirs
  // What is being written here stays where it was begun, before what others have added there.
  const merged = mergeTexts(from, ours, theirs)
  return lines.has(name) ? merged.replaceAll("\n", " ") : merged
}

/** What was only begun, a paragraph or a word, may be the beginning of anything. */
const endsWord = (text: string, longer: string): boolean =>
  /[^\s][^\p{L}\p{N}]/u.test(longer.slice(text.length - 1, text.length + 1))

interface Listed {
  readonly id: string
}

const isListed = (value: unknown): value is readonly Listed[] =>
  Array.isArray(value) && value.every((item) => isRecord(item) && typeof item.id === "string")
