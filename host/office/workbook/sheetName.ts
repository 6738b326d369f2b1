const MAX_NAME = 31

/** A name that a tab may have and no other one has. `used` holds the lower-cased names and gets this one. */
export function sheetName(name: string | undefined, index: number, used: Set<string>): string {
  const fallback = `Sheet${index + 1}`
  // An apostrophe at either end makes the workbook open as damaged.
  const clean = (text: string) => text.replace(/^[\s']+|[\s']+$/g, "")
  const safe = clean(clean((name || fallback).replace(/[[\]:*?/\\]/g, " ")).slice(0, MAX_NAME)) || fallback
  let unique = safe
  for (let count = 2; used.has(unique.toLowerCase()); count++) {
    const suffix = `~${count}`
    unique = safe.slice(0, MAX_NAME - suffix.length) + suffix
  }
  used.add(unique.toLowerCase())
  return unique
}

/** A formula that points at sheets by names that these could not keep. `names` has the new ones by the lower-cased old ones. */
export function withSheetNames(formula: string, names: ReadonlyMap<string, string>): string {
  return formula.replace(
    /"[^"]*"|'((?:[^']|'')+)'!|(?<![\p{L}\p{N}_.'\]])([\p{L}_][\p{L}\p{N}_.]*)!/gu,
    (found, quoted?: string, plain?: string) => {
      const name = names.get((quoted?.replaceAll("''", "'") ?? plain ?? "").toLowerCase())
      return name ? `'${name.replaceAll("'", "''")}'!` : found
    },
  )
}
