import { KEY_REFERENCE, keysNamedIn } from "../../common/keyReferences.ts"
import { HiddenText, type Place, type Secret, withoutSecrets } from "../credentials/hiddenText.ts"
import { keyReference } from "../credentials/keys/keyReferences.ts"
import { worthRedacting } from "../credentials/worthRedacting.ts"

interface Standing {
  readonly reference: string
  /** As it stands in the file: the key in the file's own spelling, or the reference itself. */
  readonly own: string
  /** What a model reads before it in its line. */
  readonly lead: string
}

/**
 * A model reads references in place of saved keys, and writes them back. Where the file itself holds such a key, it goes
 * on holding it, letter by letter. Where it isn't sure what has to stand there, the file stays as it was.
 */
export const withOwnKeys = (text: string, before: string, secrets: readonly Secret[]): string =>
  namesKey(text, secrets) ? putBack(text, keysIn(before, secrets)) : text

/** The same for a text that takes the place of all that the file held, so that nothing else may be lost by it. */
export function wholeWithOwnKeys(text: string, before: string, secrets: readonly Secret[]): string {
  mustLoseNothing(text, before, secrets)
  return withOwnKeys(text, before, secrets)
}

/** A reference is no sign that the key it stands for is still the one in the file. */
function mustLoseNothing(text: string, before: string, secrets: readonly Secret[]): void {
  const named = [...text.matchAll(KEY_REFERENCE)]
  const shown = named.length > 0 && before ? withoutSecrets(before, secrets) : ""
  const times = new Map<string, number>()
  for (const { 0: reference, index } of named) {
    const isKnown = (value: string) =>
      [reference, ...secrets.filter((one) => referencesOf(one).includes(reference)).map((one) => one.reference)].some(
        (one) => value.startsWith(one),
      )
    const place = placeOf(text, index)
    const values = [...shown.matchAll(new RegExp(`${place}([^"'\`<\\n]+)`, "gm"))].map(([, value]) => value!.trim())
    const count = (times.get(place + reference) ?? 0) + 1
    times.set(place + reference, count)
    const lost = values.some((value) => value.replace(/[^\p{L}\p{N}]/gu, "").length >= 8 && !text.includes(value))
    if (lost && values.filter(isKnown).length < count) throw otherThan(reference)
  }
}

/** Of a line without an end, what stands last before a key says enough. */
const MAX_LEAD = 500

/** Finds in another version of a text where this one has something at `index`: behind the same name or words. */
function placeOf(text: string, index: number): string {
  const start = lineStart(text, index)
  const lead = text.slice(Math.max(start, index - MAX_LEAD), index).trimStart()
  const [, name] = /([\w.-]+)["'`]?\s*[:=>]+\s*["'`]?$/.exec(lead) ?? []
  const above = text.slice(0, start).trimEnd()
  const lineBefore = above.slice(lineStart(above, above.length)).trim()
  return name
    ? `(?<![\\w.-])${plainPattern(name)}["'\`]?[^\\S\\n]*[:=>]+\\s*["'\`]?`
    : /[\p{L}\p{N}]/u.test(lead)
      ? `^[^\\S\\n]*${plainPattern(lead)}`
      : lineBefore
        ? `^[^\\S\\n]*${plainPattern(lineBefore)}\\s*\\n\\s*`
        : "^(?<![^])\\s*"
}

/**
 * The same for all texts in the arguments of a tool. What the file held is only read when they name a key. `isWhole` is
 * for a document that they make anew.
 */
export async function argumentsWithOwnKeys<T>(
  args: T,
  secrets: readonly Secret[],
  readBefore: () => Promise<string>,
  isWhole = false,
): Promise<T> {
  const written = JSON.stringify(args)
  if (!mayNameKey(written, secrets)) return args
  const before = await readBefore()
  const standing = keysIn(before, secrets)
  const texts: string[] = []
  const meant = JSON.parse(written, (_name, value) => {
    if (typeof value !== "string") return value
    texts.push(value)
    return putBack(value, standing)
  })
  if (isWhole) {
    const text = texts.join("\n")
    mustLoseNothing(text, before, secrets)
    mustMoveNoOther(text, before, standing, secrets)
  }
  return meant
}

/** Cells and paragraphs move, so that a key which was changed may stand anywhere in the old document. */
function mustMoveNoOther(
  text: string,
  before: string,
  standing: readonly Standing[],
  secrets: readonly Secret[],
): void {
  const words = withoutSecrets(before, secrets).match(/[\p{L}\p{N}]\S*[\p{L}\p{N}]/gu) ?? []
  if (!words.some((word) => /\d/.test(word) && worthRedacting(word) && !text.includes(word))) return
  const left = new Map<string, number>()
  for (const { reference, own } of standing) left.set(reference, (left.get(reference) ?? 0) + own.split("\n").length)
  for (const [reference] of text.matchAll(KEY_REFERENCE)) {
    const count = left.get(reference) ?? 0
    if (count === 0) throw otherThan(reference)
    left.set(reference, count - 1)
  }
}

/** Also one that is no longer saved, or is now saved under another name. */
export const mayNameKey = (text: string, secrets: readonly Secret[]): boolean =>
  text.search(KEY_REFERENCE) >= 0 || namesKey(text, secrets)

export const namesKey = (text: string, secrets: readonly Secret[]): boolean =>
  secrets.some((one) => referencesOf(one).some((reference) => text.includes(reference)))

const referencesOf = ({ reference, otherReferences }: Pick<Secret, "reference" | "otherReferences">) => [
  reference,
  ...otherReferences,
]

function putBack(text: string, standing: readonly Standing[]): string {
  const references = new Set(standing.map(({ reference }) => reference))
  if (references.size === 0) return text
  let written = ""
  let last = 0
  for (const { 0: reference, index } of text.matchAll(anyOf(references))) {
    if (index < last) continue
    const own = ownKey(
      standing.filter((one) => one.reference === reference),
      text.slice(lineStart(text, index), index),
    )
    // The model was shown one on each line.
    const lines = own?.split("\n").length ?? 1
    const name = plainPattern(reference)
    const shown = new RegExp(`(?:${name}\\s*\\n\\s*){${lines - 1}}${name}`, "y")
    shown.lastIndex = index
    if (own === null || !shown.test(text)) throw lossOf(reference)
    written += text.slice(last, index) + own
    last = shown.lastIndex
  }
  return written + text.slice(last)
}

function keysIn(before: string, secrets: readonly Secret[]): Standing[] {
  const shown = new HiddenText(before, secrets)
  const standing = ({ start, end, ...place }: Place): Standing[] => {
    // Models write no carriage returns, and edit_file puts them back in all lines.
    const own = before.slice(start, end).replaceAll("\r\n", "\n")
    const lead = shown.slice(lineStart(before, start), start)
    return referencesOf(place).map((reference) => ({ reference, own, lead }))
  }
  // A file may name a key itself, to be filled in later.
  const named = [...before.matchAll(anyOf(new Set(secrets.flatMap(referencesOf))))].flatMap(({ 0: reference, index }) =>
    standing({ reference, otherReferences: [], start: index, end: index + reference.length }),
  )
  return [...shown.places.flatMap(standing), ...named]
}

/** Null when it isn't sure. */
function ownKey(standing: readonly Standing[], lead: string): string | null {
  const inSameLine = new Set(standing.filter((one) => one.lead === lead).map(({ own }) => own))
  if (inSameLine.size === 1) return [...inSameLine][0]!
  const [own = "", ...others] = new Set(standing.map((one) => one.own))
  const fits = standing.some((one) => isWrittenAlike(own, one.lead, lead))
  return others.length === 0 && fits ? own : null
}

const lineStart = (text: string, index: number): number => (index === 0 ? 0 : text.lastIndexOf("\n", index - 1) + 1)

/** Whether the key is spelled behind the one lead as it is behind the other. Quotes, pages and addresses each have signs of their own. */
function isWrittenAlike(key: string, lead: string, other: string): boolean {
  if (isInAddress(lead) !== isInAddress(other)) return /^[\w.~-]+$/.test(key)
  return (
    !/["'`\\&<>$%#]/.test(key) || (quoteOpenAfter(lead) === quoteOpenAfter(other) && isInPage(lead) === isInPage(other))
  )
}

const isInAddress = (lead: string): boolean => /(?:\w:\/\/|[?&][\w-]+=)[^\s"'`<>]*$/.test(lead.slice(-MAX_LEAD))
const isInPage = (lead: string): boolean => /<[a-z!/?][^<]*$/i.test(lead)

function quoteOpenAfter(lead: string): string {
  let open = ""
  for (const [mark] of lead.replace(/\\./g, "").matchAll(/["'`]/g))
    open = open === "" ? mark : open === mark ? "" : open
  return open
}

const anyOf = (references: ReadonlySet<string>): RegExp => new RegExp([...references].map(plainPattern).join("|"), "g")

const plainPattern = (text: string): string => text.replace(/[^\w\s]/g, "\\$&")

export const lossOf = (reference: string): Error =>
  new Error(
    `Nothing was written: where you read ${reference}, the file holds the saved key itself, which this would take away. Change only what stands beside it.`,
  )

/** Told with a success, so that nobody takes the new references in a file for the keys. "" without any. */
export function noteOnReferences(written: string, before: string): string {
  const names = [...new Set(keysNamedIn(written))].filter((name) => !keysNamedIn(before).includes(name))
  if (names.length === 0) return ""
  const references = names.map(keyReference).join(", ")
  return ` It now holds ${references} in these letters, and not the saved key: only documents of this application have it filled in. Where a program needs the key itself, write it with run_shell, as $${names[0]}.`
}

const otherThan = (reference: string): Error =>
  new Error(
    `Nothing was written: where the new text has ${reference}, the file holds something else, which this would take away. Read the file again and keep what stands there. If the reference itself is to stand there, change that passage with an edit tool, or write another file.`,
  )
