import { distinctValues, findCollisions, type LedgerRow } from "./ledgerRows.ts"

export interface Ledger {
  readonly files: number
  readonly chunks: number
  /** Merged. */
  readonly rows: readonly LedgerRow[]
  readonly notes: readonly string[]
}

const COLLISION_SECTION_LIMIT = 70_000
const COLLISION_ROWS_SHOWN = 40
const LEDGER_OUTPUT_LIMIT = 100_000
/** Room for the last line, which says what is missing. */
const CLOSING_CHARS = 300

/** What the model reads of an extraction: the contradictions first, then everything, as far as it fits. */
export function writeLedger({ files, chunks, rows, notes }: Ledger): string {
  const collisions = findCollisions(rows)
  const text = new Lines()
  text.add(`<corpus_ledger files=${files} chunks=${chunks} rows=${rows.length} collisions=${collisions.length}>`)
  for (const note of notes) text.add(`NOTE: ${note}`)

  text.add(
    "\n## COLLISION CANDIDATES (same entity + attribute, different values - READ every cited span before reporting)",
  )
  if (!collisions.length) {
    text.add(
      "(none detected. Normalization can miss conflicts phrased differently - spot-check the ledger before declaring the corpus consistent.)",
    )
  }
  const written = text.addWhileFitting(collisions.map(collisionText), COLLISION_SECTION_LIMIT, 1)
  if (written < collisions.length) {
    text.add(
      `\n…[showing ${written} of ${collisions.length} collision groups — re-run corpus_extract with paths scoped to a subset for the rest]`,
    )
  }

  text.add("\n## LEDGER (sorted by entity)\n| entity | attribute | value | location | quote |")
  const listed = text.addWhileFitting(rows.map(rowText), LEDGER_OUTPUT_LIMIT - CLOSING_CHARS, 0)
  if (listed < rows.length) {
    const complete = written === collisions.length ? " COLLISION CANDIDATES above are complete." : ""
    text.add(
      `…[ledger truncated: showing ${listed} of ${rows.length} rows to stay under ${LEDGER_OUTPUT_LIMIT.toLocaleString()} chars.${complete} Re-run corpus_extract with paths scoped to a subset for that slice's full ledger.]`,
    )
  }
  return text.toString()
}

function collisionText(group: readonly LedgerRow[]): string {
  const { entity, attribute } = group[0]!
  const more = group.length - COLLISION_ROWS_SHOWN
  return [
    `\n### ${entity} · ${attribute} — ${distinctValues(group)} distinct values`,
    ...group.slice(0, COLLISION_ROWS_SHOWN).map(rowText),
    ...(more > 0 ? [`…[+${more} more rows for this key — see the ledger]`] : []),
  ].join("\n")
}

const rowText = ({ entity, attribute, value, location, quote }: LedgerRow) =>
  `| ${entity} | ${attribute} | ${value} | ${location} | ${quote} |`

class Lines {
  readonly #lines: string[] = []
  #length = 0

  add(line: string): void {
    this.#lines.push(line)
    this.#length += line.length + 1
  }

  /** Adds from the front until one would reach past the limit; the first `certain` ones in any case. Answers how many. */
  addWhileFitting(lines: readonly string[], limit: number, certain: number): number {
    const end = lines.findIndex((line, index) => {
      if (index >= certain && this.#length + line.length > limit) return true
      this.add(line)
      return false
    })
    return end < 0 ? lines.length : end
  }

  toString(): string {
    return this.#lines.join("\n")
  }
}
