export type ClassPart =
  string | number | null | undefined | boolean | readonly ClassPart[] | { readonly [name: string]: unknown }

/** Joins class names. Falsy parts are skipped; of a map, the names whose value is truthy count. */
export function cx(...parts: readonly ClassPart[]): string {
  return parts.flatMap(namesOf).join(" ")
}

function namesOf(part: ClassPart): readonly string[] {
  if (!part || part === true) return []
  if (typeof part === "string" || typeof part === "number") return [String(part)]
  if (isList(part)) return part.flatMap(namesOf)
  return Object.keys(part).filter((name) => part[name])
}

function isList(part: object): part is readonly ClassPart[] {
  return Array.isArray(part)
}
