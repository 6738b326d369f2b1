/** One hard fact, as an extractor has written it down. */
export interface LedgerRow {
  readonly entity: string
  readonly attribute: string
  readonly value: string
  readonly location: string
  readonly quote: string
  /** What the same thing has in common, however it is written. */
  readonly key: string
  readonly valueNorm: string
  readonly place: Place
}

interface Place {
  readonly file: string
  readonly line: number
}

const CELLS = 5

/** The table rows of an extractor's reply about one file. */
export function parseLedgerRows(reply: string, path: string): LedgerRow[] {
  return reply.split("\n").flatMap((line) => {
    const cells = cellsOf(line.trim())
    if (cells.length < CELLS || cells.every((cell) => /^:?-+:?$/.test(cell))) return []
    // A bar inside the quote has parted it.
    const [entity = "", attribute = "", value = "", location = "", ...quote] = cells
    const [entNorm, attrNorm] = [normalized(entity), normalized(attribute)]
    if (!entNorm || !attrNorm || (entNorm === "entity" && attrNorm === "attribute")) return []
    const row = { entity, attribute, value, location: location || path, quote: quote.join("|") }
    return [{ ...row, key: `${entNorm}\0${attrNorm}`, valueNorm: normalizedValue(value), place: placeOf(row.location) }]
  })
}

function cellsOf(line: string): readonly string[] {
  if (!line.startsWith("|")) return []
  const cells = line
    .slice(1)
    .split("|")
    .map((cell) => cell.trim())
  return cells.at(-1) === "" ? cells.slice(0, -1) : cells
}

const normalized = (text: string) => text.toLowerCase().replace(/\s+/g, " ").trim()

/** "1,250,000 USD" and "1250000usd" are the same amount. */
const normalizedValue = (value: string) =>
  value
    .toLowerCase()
    .replace(/(?<=\d),(?=\d{3}(?:\D|$))/g, "")
    .replace(/\s+/g, "")

function placeOf(location: string): Place {
  const [, file, line] = /^(.*):(\d+)$/s.exec(location) ?? []
  return file === undefined ? { file: location, line: 0 } : { file, line: Number(line) }
}

/** Sorted by what they are about, then by where they stand, and each said once. */
export function mergeLedgerRows(rows: readonly LedgerRow[]): readonly LedgerRow[] {
  const seen = new Set<string>()
  return rows.toSorted(compareRows).filter(({ key, valueNorm, location }) => {
    const fact = `${key}\0${valueNorm}\0${location}`
    if (seen.has(fact)) return false
    seen.add(fact)
    return true
  })
}

function compareRows(a: LedgerRow, b: LedgerRow): number {
  return (
    // The character between entity and attribute sorts before every other one.
    compareText(a.key, b.key) ||
    compareText(a.place.file, b.place.file) ||
    a.place.line - b.place.line ||
    compareText(a.valueNorm, b.valueNorm) ||
    compareText(a.quote, b.quote)
  )
}

const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** The groups of sorted rows that say different things about the same. */
export function findCollisions(rows: readonly LedgerRow[]): readonly (readonly LedgerRow[])[] {
  const groups: LedgerRow[][] = []
  for (const row of rows) {
    const last = groups.at(-1)
    if (last?.[0]?.key === row.key) last.push(row)
    else groups.push([row])
  }
  return groups.filter((group) => distinctValues(group) > 1)
}

export const distinctValues = (group: readonly LedgerRow[]) => new Set(group.map(({ valueNorm }) => valueNorm)).size
