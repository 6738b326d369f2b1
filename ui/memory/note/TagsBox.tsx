import { X } from "lucide-react"
import { type KeyboardEvent, useState } from "react"

interface TagsBoxProps {
  tags: readonly string[]
  /** The shown tags may lag behind a save, so a change is made to those that are stored by then. */
  onChange: (change: (stored: readonly string[]) => readonly string[]) => void
}

export function TagsBox({ tags, onChange }: TagsBoxProps) {
  const [text, setText] = useState("")
  const add = () => {
    const tag = text.trim().replace(/,+$/, "").trim()
    setText("")
    const isIn = (list: readonly string[]) => list.some((known) => known.toLowerCase() === tag.toLowerCase())
    if (tag && !isIn(tags)) onChange((stored) => (isIn(stored) ? stored : [...stored, tag]))
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === "Enter" || event.key === ",") {
      event.preventDefault()
      add()
    } else if (event.key === "Backspace" && text === "" && tags.length > 0) onChange((stored) => stored.slice(0, -1))
  }
  return (
    <div className="field area tags-box">
      {tags.map((tag) => (
        <span key={tag} className="tag-pill">
          <b className="cut">{tag}</b>
          <button
            type="button"
            title="Remove tag"
            aria-label={`Remove tag ${tag}`}
            onClick={() => onChange((stored) => stored.filter((other) => other !== tag))}
          >
            <X className="i i12" />
          </button>
        </span>
      ))}
      <input
        aria-label="Add a tag"
        placeholder={tags.length === 0 ? "Add tags…" : undefined}
        value={text}
        onChange={({ currentTarget }) => setText(currentTarget.value)}
        onKeyDown={onKeyDown}
        onBlur={add}
      />
    </div>
  )
}
