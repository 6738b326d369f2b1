import { type KeyboardEvent, useRef, useState } from "react"
import { memoryKindInfo } from "../../../common/notes/noteKinds.ts"
import type { MemoryNote } from "../../../common/records/memory.ts"
import { Button, NamedIcon, TextBox } from "../../kit/index.ts"
import { rewriteBox } from "../../kit/rewriteBox.ts"
import { isPlaceholder } from "./noteForm.ts"
import { completeWikilink, suggestNotes, type WikilinkQuery, wikilinkQuery } from "./wikilinkQuery.ts"

interface NoteEditorProps {
  name: string
  notes: readonly MemoryNote[]
  draft: string
  onChange: (draft: string) => void
  onSave: () => void
  onCancel: () => void
}

/** In a low window it would open below the edge. */
const showWhole = (list: HTMLElement | null) => list?.scrollIntoView({ block: "nearest" })

export function NoteEditor({ name, notes, onChange, onSave, onCancel, ...props }: NoteEditorProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  const [query, setQuery] = useState<WikilinkQuery | null>(null)
  const [chosen, setChosen] = useState(0)
  // What only asks for words is none of them, unless somebody types just that.
  const [isBegun, setIsBegun] = useState(false)
  const draft = !isBegun && isPlaceholder(props.draft) ? "" : props.draft
  const suggestions = query ? suggestNotes(query.text, notes, name) : []
  const marked = Math.min(chosen, suggestions.length - 1)

  const look = ({ value, selectionStart }: HTMLTextAreaElement) => {
    setQuery(wikilinkQuery(value, selectionStart))
    setChosen(0)
  }
  const accept = ({ name: target }: MemoryNote) => {
    const completed = completeWikilink(draft, box.current!.selectionStart, query!, target)
    rewriteBox(box.current!, completed.draft, completed.caret)
    setQuery(null)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (suggestions.length === 0 || event.nativeEvent.isComposing) return
    const act = {
      ArrowDown: () => setChosen((marked + 1) % suggestions.length),
      ArrowUp: () => setChosen((marked - 1 + suggestions.length) % suggestions.length),
      Enter: () => accept(suggestions[marked]!),
      Tab: () => accept(suggestions[marked]!),
      Escape: () => setQuery(null),
    }[event.key]
    if (!act) return
    event.preventDefault()
    event.stopPropagation()
    act()
  }

  return (
    <div className="note-editor">
      <label className="field area mono">
        <TextBox
          ref={box}
          autoFocus
          rows={12}
          aria-label="Note text"
          placeholder="Markdown body - link other notes with [[Name]]"
          value={draft}
          onChange={({ currentTarget }) => {
            setIsBegun(true)
            onChange(currentTarget.value)
            look(currentTarget)
          }}
          onClick={({ currentTarget }) => look(currentTarget)}
          onKeyDown={onKeyDown}
          onBlur={() => setQuery(null)}
        />
      </label>
      {suggestions.length > 0 && (
        <div ref={showWhole} className="menu link-choices" role="listbox" aria-label="Notes to link to">
          {suggestions.map((note, place) => {
            const { icon, color } = memoryKindInfo(note.type)
            return (
              <button
                key={note.name}
                type="button"
                role="option"
                aria-selected={place === marked}
                className="item"
                tabIndex={-1}
                // The text keeps the focus.
                onMouseDown={(event) => {
                  event.preventDefault()
                  accept(note)
                }}
              >
                <NamedIcon name={icon} style={{ color }} />
                <span className="cut">{note.name}</span>
              </button>
            )
          })}
        </div>
      )}
      <footer>
        <Button variant="subtle" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" disabled={!draft.trim()} onClick={onSave}>
          Save
        </Button>
      </footer>
    </div>
  )
}
