import { Pin } from "lucide-react"
import { type CSSProperties, memo, useCallback } from "react"
import { memoryKindInfo } from "../../../common/notes/noteKinds.ts"
import { cx, NamedIcon } from "../../kit/index.ts"
import type { GraphPainter } from "./GraphPainter.ts"
import type { GraphNote } from "./linkedNotes.ts"

interface GraphNoteButtonProps {
  note: GraphNote
  radius: number
  isSelected: boolean
  isDimmed: boolean
  painter: GraphPainter
  onOpen: (name: string) => void
}

/** A note's name in the graph: below its dot, or as a chip when one has come near enough. The painter moves it. */
export const GraphNoteButton = memo(function GraphNoteButton(props: GraphNoteButtonProps) {
  const { note, radius, isSelected, isDimmed, painter, onOpen } = props
  const { color, icon } = memoryKindInfo(note.type)
  const place = useCallback(
    (element: HTMLButtonElement | null) => painter.register(note.name, element),
    [painter, note.name],
  )
  return (
    <button
      ref={place}
      type="button"
      className={cx("graph-note", { selected: isSelected, dimmed: isDimmed })}
      style={{ "--kind": color, "--radius": `${radius}px` } as CSSProperties}
      data-note={note.name}
      title={note.name}
      aria-pressed={isSelected}
      // Presses of the pointer may begin a drag; the graph itself answers them.
      onClick={({ detail }) => detail === 0 && onOpen(note.name)}
    >
      <i>
        <NamedIcon name={icon} size={14} style={{ color }} />
      </i>
      <b className="cut">{note.name}</b>
      {note.pinned && <Pin className="i i12" />}
    </button>
  )
})
