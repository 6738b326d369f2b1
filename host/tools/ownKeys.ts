import { HiddenText, type Secret } from "../credentials/hiddenText.ts"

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
export function withOwnKeys(text: string, before: string, secrets: readonly Secret[]): string {
  const references = [...new Set(secrets.map(({ reference }) => reference))].filter((one) => text.includes(one))
  if (references.length === 0) return text
  const standing = keysIn(before, secrets, references)
  const names = references.map(plainPattern).join("|")
  let written = ""
  let last = 0
  for (const { 0: reference, index } of text.matchAll(new RegExp(names, "g"))) {
    if (index < last) continue
    const own = ownKey(
      standing.filter((one) => one.reference === reference),
      leadOf(text, index),
    )
    // The model was shown one on each line.
    const lines = own?.split("\n").length ?? 1
    const name = plainPattern(reference)
    const shown = new RegExp(`(?:${name}\\s*\\n\\s*){${lines - 1}}${name}`, "y")
    shown.lastIndex = index
    if (own === null || !shown.test(text)) throw lossOf(reference)
    written += text.slice(last, index) + (own ?? reference)
    last = shown.lastIndex
  }
  return written + text.slice(last)
}

function keysIn(before: string, secrets: readonly Secret[], references: readonly string[]): Standing[] {
  const shown = new HiddenText(before, secrets)
  const standing = ({ reference, start, end }: { reference: string; start: number; end: number }): Standing => ({
    reference,
    own: before.slice(start, end),
    lead: shown.slice(before.lastIndexOf("\n", start - 1) + 1, start),
  })
  // A file may name a key itself, to be filled in later.
  const named = [...before.matchAll(new RegExp(references.map(plainPattern).join("|"), "g"))].map((match) =>
    standing({ reference: match[0], start: match.index, end: match.index + match[0].length }),
  )
  return [...shown.places.filter(({ reference }) => references.includes(reference)).map(standing), ...named]
}

/** Undefined when the file has nothing of this key; null when it isn't sure. */
function ownKey(standing: readonly Standing[], lead: string): string | null | undefined {
  const inSameLine = new Set(standing.filter((one) => one.lead === lead).map(({ own }) => own))
  if (inSameLine.size === 1) return [...inSameLine][0]
  const [own, ...others] = new Set(standing.map((one) => one.own))
  if (own === undefined) return undefined
  // In other quotation marks such a key would have to be written otherwise.
  const fits = !/["'`\\&<>$%#]/.test(own) || standing.some((one) => quoteOpenAfter(one.lead) === quoteOpenAfter(lead))
  return others.length === 0 && fits ? own : null
}

const leadOf = (text: string, index: number): string =>
  index === 0 ? "" : text.slice(text.lastIndexOf("\n", index - 1) + 1, index)

function quoteOpenAfter(lead: string): string {
  let open = ""
  for (const [mark] of lead.replace(/\\./g, "").matchAll(/["'`]/g))
    open = open === "" ? mark : open === mark ? "" : open
  return open
}

const plainPattern = (text: string): string => text.replace(/[^\w\s]/g, "\\$&")

const lossOf = (reference: string): Error =>
  new Error(
    `Nothing was written: where you read ${reference}, the file holds the saved key itself, which this would take away. Use edit_file on passages beside it.`,
  )
