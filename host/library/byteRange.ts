/** Both ends are included. */
export interface ByteRange {
  readonly start: number
  readonly end: number
}

/** What a `Range` header asks for. Null: the whole file, also when several parts are asked for at once. */
export function parseRange(
  header: string | undefined,
  size: number,
): ByteRange | { readonly unsatisfiable: true } | null {
  const [, first = "", last = ""] = /^\s*bytes\s*=\s*(\d*)\s*-\s*(\d*)\s*$/i.exec(header ?? "") ?? []
  if (!first && !last) return null
  if (first && last && Number(last) < Number(first)) return null
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start > end ? { unsatisfiable: true } : { start, end }
}
