import type { FileHandle } from "node:fs/promises"
import type { Secret } from "../credentials/hiddenText.ts"
import type { ToolContext } from "./tool.ts"

/**
 * A model reads references in place of saved keys, and writes them back. Where the file held the text that a reference
 * stands for, it gets that text again, wherever it now stands; anywhere else the reference is a new one. `wordsOf` reads
 * what the file holds, and is not asked when the arguments hold no reference.
 */
export async function withOwnKeys<T>(
  given: T,
  path: string,
  { folder, secrets }: ToolContext,
  wordsOf: (file: FileHandle) => Promise<string>,
): Promise<Meant<T>> {
  if (variablesIn(given).length === 0) return { meant: given, note: "" }
  await using file = await folder.openFile(path).catch(() => null)
  // No model has read a key in a file that cannot be read.
  return withKeysIn(file ? await wordsOf(file).catch(() => "") : "", given, secrets())
}

interface Meant<T> {
  readonly meant: T
  /** Told with a success, so that nobody takes the new references for the keys. "" without any. */
  readonly note: string
}

/** The same for a text that the caller has read itself. */
export function withKeysIn<T>(before: string, given: T, secrets: readonly Secret[]): Meant<T> {
  if (variablesIn(given).length === 0) return { meant: given, note: "" }
  // Models write no carriage returns, and edit_file puts them back in all lines.
  const held = before.replaceAll("\r\n", "\n")
  const own = new Map<string, string>()
  for (const { reference, value } of secrets) if (!own.has(reference) && held.includes(value)) own.set(reference, value)
  const written = JSON.stringify(given, (_field, value) =>
    typeof value === "string" ? value.replace(REFERENCE, (reference) => own.get(reference) ?? reference) : value,
  )
  return { meant: JSON.parse(written), note: noteOnReferences(written, before) }
}

/** That of a whole value, or of a part such as `{{env:NAME password}}`. */
const REFERENCE = /\{\{\s*env\s*:\s*([A-Za-z_]\w{0,63})[\w ]*\}\}/gi

/** The variables whose values, or parts of these, are referred to. */
export const variablesIn = (given: unknown): readonly string[] =>
  Array.from(JSON.stringify(given).matchAll(REFERENCE), ([, name]) => name!)

export const lossOf = (reference: string): Error =>
  new Error(
    `Nothing was written: the document holds the saved text that ${reference} stands for, and its signs would be lost in Markdown. Change the document with edit_docx.`,
  )

function noteOnReferences(written: string, before: string): string {
  const references = [...new Set(written.match(REFERENCE))].filter((reference) => !before.includes(reference))
  if (references.length === 0) return ""
  const names = [...new Set(variablesIn(references))].map((name) => `$${name}`)
  const part = references.some((reference) => /\w\s+\w/.test(reference))
    ? " That is the whole value: take the part out of it."
    : ""
  return `It now holds ${references.join(", ")} in these letters, and not what is saved: only documents of this application have whole keys filled in. Where a program needs one, write it with run_shell, which is given ${names.join(", ")}.${part}`
}
