import type { CSSProperties } from "react"
import { memoryNoteKinds, modelNoteKind } from "../../common/notes/noteKinds.ts"

interface KindLegendProps {
  /** How many notes of each kind there are, hidden ones included. */
  counts: ReadonlyMap<string, number>
  hidden: ReadonlySet<string>
  onToggle: (kind: string) => void
}

/** What the colours mean. A press hides a kind or brings it back. */
export function KindLegend({ counts, hidden, onToggle }: KindLegendProps) {
  const rows = [...memoryNoteKinds, modelNoteKind].filter(({ key }) => counts.has(key) || hidden.has(key))
  return (
    <ul className="kind-legend">
      {rows.map(({ key, label, color, description }) => (
        <li key={key}>
          <button
            type="button"
            title={description}
            aria-pressed={!hidden.has(key)}
            style={{ "--kind": color } as CSSProperties}
            onClick={() => onToggle(key)}
          >
            <i /> {label} <small>{counts.get(key) ?? 0}</small>
          </button>
        </li>
      ))}
    </ul>
  )
}
