import { X } from "lucide-react"
import { type KeyboardEvent, useState } from "react"

interface TagsBoxProps {
  tags: readonly string[]
  onChange: (tags: readonly string[]) => void
}

export function TagsBox({ tags, onChange }: TagsBoxProps) {
  const [text, setText] = useState("")
  const add = () => {
    const tag = text.trim().replace(/,+$/, "").trim()
    setText("")
    if (tag && !tags.some((known) => known.toLowerCase() === tag.toLowerCase())) onChange([...tags, tag])
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === "Enter" || event.key === ",") {
      event.preventDefault()
      add()
    } else if (event.key === "Backspace" && text === "" && tags.length > 0) onChange(tags.slice(0, -1))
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
            onClick={() => onChange(tags.filter((other) => other !== tag))}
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
