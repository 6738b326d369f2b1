import { HiddenText, type Place, type Secret } from "../credentials/hiddenText.ts"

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

/** The same for all texts in the arguments of a tool. What the file held is only read when they name a key. */
export async function argumentsWithOwnKeys<T>(
  args: T,
  secrets: readonly Secret[],
  readBefore: () => Promise<string>,
): Promise<T> {
  const written = JSON.stringify(args)
  if (!namesKey(written, secrets)) return args
  const standing = keysIn(await readBefore(), secrets)
  return JSON.parse(written, (_name, value) => (typeof value === "string" ? putBack(value, standing) : value))
}

export const namesKey = (text: string, secrets: readonly Secret[]): boolean =>
  secrets.some(({ reference }) => text.includes(reference))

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
  const standing = ({ reference, start, end }: Place): Standing => ({
    reference,
    // Models write no carriage returns, and edit_file puts them back in all lines.
    own: before.slice(start, end).replaceAll("\r\n", "\n"),
    lead: shown.slice(lineStart(before, start), start),
  })
  // A file may name a key itself, to be filled in later.
  const named = [...before.matchAll(anyOf(new Set(secrets.map(({ reference }) => reference))))].map((match) =>
    standing({ reference: match[0], start: match.index, end: match.index + match[0].length }),
  )
  return [...shown.places.map(standing), ...named]
}

/** Null when it isn't sure. */
function ownKey(standing: readonly Standing[], lead: string): string | null {
  const inSameLine = new Set(standing.filter((one) => one.lead === lead).map(({ own }) => own))
  if (inSameLine.size === 1) return [...inSameLine][0]!
  const [own = "", ...others] = new Set(standing.map((one) => one.own))
  // In other quotation marks such a key would have to be written otherwise.
  const fits = !/["'`\\&<>$%#]/.test(own) || standing.some((one) => quoteOpenAfter(one.lead) === quoteOpenAfter(lead))
  return others.length === 0 && fits ? own : null
}

const lineStart = (text: string, index: number): number => (index === 0 ? 0 : text.lastIndexOf("\n", index - 1) + 1)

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
