import type { FileHandle } from "node:fs/promises"
import { KEY_REFERENCE, keysNamedIn } from "../../common/keyReferences.ts"
import { mustBeRead } from "../../common/tools/knownVersions.ts"
import { HiddenText, type Place, type Secret, secretsOf, withoutSecrets } from "../credentials/hiddenText.ts"
import { keyReference } from "../credentials/keys/keyReferences.ts"
import { credentialsIn } from "../credentials/worthRedacting.ts"
import { savedKeys } from "./env.ts"
import { isKnown } from "./knownFiles.ts"
import type { ToolContext } from "./tool.ts"

/**
 * A model reads references in place of saved keys, and writes them back. Where the file itself holds such a key, it goes
 * on holding it, letter by letter; anywhere else a reference is a new one. That is only sure while the file is what the
 * model has read. `wordsOf` reads what it holds, and is not asked when the arguments name no key.
 */
export async function withOwnKeys<T>(
  given: T,
  path: string,
  call: ToolContext,
  wordsOf: (file: FileHandle) => Promise<string>,
): Promise<Meant<T>> {
  if (!namesKey(given)) return { meant: given, note: "" }
  await using file = await call.folder.openFile(path).catch(() => null)
  // No model has read a key in a file that cannot be read.
  const before = file ? await wordsOf(file).catch(() => "") : ""
  if (file && before && !(await isKnown(call, path, file))) throw mustBeRead(path)
  return withKeysIn(before, given, call.secrets())
}

interface Meant<T> {
  readonly meant: T
  /** Told with a success, so that nobody takes the new references for the keys. "" without any. */
  readonly note: string
}

/** The same for a text that the caller has read itself. */
export function withKeysIn<T>(before: string, given: T, secrets: readonly Secret[]): Meant<T> {
  if (!namesKey(given)) return { meant: given, note: "" }
  const standing = keysIn(before, secrets)
  const kept = new Map<string, string>()
  const written = JSON.stringify(given, (field, value) =>
    // What is looked for need not stay.
    typeof value === "string" ? putBack(value, standing, field === "find" ? new Map() : kept) : value,
  )
  const notes = [noteOnReferences(written, before), noteOnOldKeys(kept)]
  return { meant: JSON.parse(written), note: notes.filter(Boolean).join(" ") }
}

export const namesKey = (given: unknown): boolean => keysNamedIn(JSON.stringify(given)).length > 0

/** What stands in a file where a model reads one and the same reference. */
interface Standing {
  /**
   * By what it reads before that in the line: the key in the file's own spellings, or the reference itself; null where
   * it is cut off.
   */
  readonly byLead: Map<string, Set<string | null>>
  /** Somewhere it is only a part of the key. Of a new place, nothing tells which of them is meant. */
  hasPart: boolean
  /** Each spelling with what it stands in. */
  spellings?: readonly Spelling[]
}

interface Spelling {
  readonly key: string
  readonly around: Surroundings
}

/** What decides how a key is written there. */
interface Surroundings {
  readonly quote: string
  readonly isInAddress: boolean
  readonly isInPage: boolean
  /** Null when there are words before it. */
  readonly indent: string | null
}

/** `kept` gets each reference with what it was taken for, and what stands before that. */
function putBack(text: string, standing: ReadonlyMap<string, Standing>, kept: Map<string, string>): string {
  let written = ""
  let last = 0
  for (const { 0: reference, index } of text.matchAll(KEY_REFERENCE)) {
    const found = standing.get(reference)
    if (!found || index < last) continue
    const start = lineStart(text, index)
    const lead = text.slice(start, index).slice(-MAX_LEAD)
    const own = ownKey(found, lead, start === 0)
    if (own === null) throw lossOf(reference)
    kept.set(reference, lead + own)
    // Where lines are numbered, the model was shown one on each.
    const lines = own.split("\n").length
    const name = plainPattern(reference)
    const shown = new RegExp(`(?:${name}\\s*\\n\\s*){0,${lines - 1}}${name}`, "y")
    shown.lastIndex = index
    shown.test(text)
    written += text.slice(last, index) + own
    last = shown.lastIndex
  }
  return written + text.slice(last)
}

/** By all references that a model may have read for them. */
function keysIn(before: string, secrets: readonly Secret[]): ReadonlyMap<string, Standing> {
  const shown = new HiddenText(before, secrets)
  const standing = new Map<string, Standing>()
  const add = ({ start, end, reference, otherReferences, partOf, isCut }: Place) => {
    // Models write no carriage returns, and edit_file puts them back in all lines.
    const own = isCut ? null : before.slice(start, end).replaceAll("\r\n", "\n")
    const lead = shown.slice(Math.max(lineStart(before, start), start - 2 * MAX_LEAD), start).slice(-MAX_LEAD)
    for (const name of [reference, ...otherReferences]) {
      const found: Standing = standing.get(name) ?? { byLead: new Map(), hasPart: false }
      standing.set(name, found)
      found.hasPart ||= partOf?.includes(name) ?? false
      found.byLead.set(lead, (found.byLead.get(lead) ?? new Set()).add(own))
    }
  }
  shown.places.forEach(add)
  // A file may name a key itself, to be filled in later.
  for (const { 0: reference, index } of before.matchAll(KEY_REFERENCE))
    add({ reference, otherReferences: [], start: index, end: index + reference.length })
  return standing
}

/** Null when it isn't sure. A passage to edit may begin within a line. */
function ownKey(standing: Standing, lead: string, isBeginning: boolean): string | null {
  const { byLead, hasPart } = standing
  // What is moved further in stays what it is.
  const isAlike = (known: string) => lead.trim() !== "" && known.trimStart() === lead.trimStart()
  const begun = () =>
    [...byLead].flatMap(([known, keys]) =>
      (isBeginning && lead && known.endsWith(lead)) || isAlike(known) ? [...keys] : [],
    )
  const keys = byLead.get(lead) ?? (hasPart ? new Set(begun()) : movedKeys(standing, surroundingsAfter(lead)))
  const [only = null, ...others] = keys
  return others.length === 0 ? only : null
}

function movedKeys(standing: Standing, around: Surroundings): ReadonlySet<string> {
  standing.spellings ??= spellingsIn(standing.byLead)
  return new Set(standing.spellings.flatMap((spelling) => movedKey(spelling, around) ?? []))
}

/** There may be thousands of lines, but few kinds of them. */
function spellingsIn(byLead: Standing["byLead"]): readonly Spelling[] {
  const found = new Map<string, Spelling>()
  for (const [lead, keys] of byLead) {
    const around = surroundingsAfter(lead)
    for (const key of keys) if (key !== null) found.set(JSON.stringify([key, around]), { key, around })
  }
  return [...found.values()]
}

/** Of a line without an end, what stands last before a key says enough. */
const MAX_LEAD = 500
const lineStart = (text: string, index: number): number => (index === 0 ? 0 : text.lastIndexOf("\n", index - 1) + 1)

const surroundingsAfter = (lead: string): Surroundings => ({
  quote: quoteOpenAfter(lead),
  isInAddress: /(?:\w:\/\/|[?&][\w-]+=)[^\s"'`<>]*$/.test(lead),
  isInPage: /<[a-z!/?][^<]*$/i.test(lead),
  indent: lead.trim() ? null : lead,
})

/** The key as it is written in another place; null where that may be in another way. */
function movedKey({ key, around: from }: Spelling, to: Surroundings): string | null {
  // The file names the key there.
  if (namesKey(key)) return key
  const isQuotedAlike = from.quote === to.quote
  if (key.includes("\n")) {
    if (from.indent !== null && to.indent !== null) return key.replaceAll(`\n${from.indent}`, `\n${to.indent}`)
    return from.indent === to.indent && isQuotedAlike ? key : null
  }
  if (from.isInAddress !== to.isInAddress) return /^[\w.~-]+$/.test(key) ? key : null
  if (/^\w[\w.~+/=:-]*$/.test(key)) return key
  const isPlainInQuotes = to.quote && !["\\", "$", to.quote, from.quote || to.quote].some((sign) => key.includes(sign))
  return from.isInPage === to.isInPage && (isQuotedAlike || isPlainInQuotes) ? key : null
}

function quoteOpenAfter(lead: string): string {
  let open = ""
  for (const [mark] of lead.replace(/\\./g, "").matchAll(/["'`]/g))
    open = open === "" ? mark : open === mark ? "" : open
  return open
}

/** Finds the text as it is. */
export const plainPattern = (text: string): string => text.replace(/[^\w\s]/g, "\\$&")

export function lossOf(reference: string): Error {
  const [name] = keysNamedIn(reference)
  return new Error(
    `Nothing was written: where you read ${reference}, the file holds the saved key itself, or a part of it, which this would take away. Leave what stands around it as it is, or write it with run_shell, which is given the key as ${variablesOf([name!])}.`,
  )
}

/** A model that is to put a new key into a file reads the same reference for the old one. */
function noteOnOldKeys(kept: ReadonlyMap<string, string>): string {
  const saved = kept.size > 0 ? savedKeys() : {}
  const names = [...kept].flatMap(([reference, own]) => {
    const [name = ""] = keysNamedIn(reference)
    const now = saved[name]
    return now && !namesKey(own) && withoutSecrets(own, secretsOf(now, "")) === own ? name : []
  })
  if (names.length === 0) return ""
  return `For ${names.map(keyReference).join(", ")} the file still holds another key than the one that is saved now. To put the saved one in, use run_shell, which is given it as ${variablesOf(names)}.`
}

function noteOnReferences(written: string, before: string): string {
  const names = [...new Set(keysNamedIn(written))].filter((name) => !keysNamedIn(before).includes(name))
  if (names.length === 0) return ""
  const references = names.map(keyReference).join(", ")
  return `It now holds ${references} in these letters, and not the saved key: only documents of this application have it filled in. Where a program needs the key itself, write it with run_shell, as ${variablesOf(names)}.`
}

/** Whoever read a reference in place of the password alone must not take the whole address for it. */
export function variablesOf(names: readonly string[]): string {
  const saved = savedKeys()
  const shown = names.map((name) => `$${name}`).join(", ")
  const hasParts = names.some((name) => credentialsIn(saved[name] ?? "").length > 0)
  return hasParts ? `${shown} (the whole value: where only its password stood, take that out of it)` : shown
}
