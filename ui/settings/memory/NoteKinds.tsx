import { useShallow } from "zustand/react/shallow"
import { memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import { SectionLabel } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** How many notes of each kind all vaults hold together. */
export function NoteKinds() {
  const counts = useAppStore(
    useShallow(({ memoryNotes }) =>
      memoryNoteKinds.map(({ key }) => memoryNotes.filter(({ type }) => type === key).length),
    ),
  )
  return (
    <div className="note-kinds">
      <SectionLabel>Across every vault</SectionLabel>
      {counts.every((count) => count === 0) ? (
        <p className="faint">No notes yet - your vaults fill as you work.</p>
      ) : (
        <ul>
          {memoryNoteKinds.map(
            ({ key, label, color }, index) =>
              counts[index]! > 0 && (
                <li key={key}>
                  <i style={{ background: color }} /> {label} <small>{counts[index]}</small>
                </li>
              ),
          )}
        </ul>
      )}
    </div>
  )
}
