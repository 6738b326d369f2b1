import { Check, X } from "lucide-react"
import { type FormEvent, useEffect, useRef } from "react"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

export function GroupNameBox({ onClose }: { onClose: () => void }) {
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => input.current?.focus(), [])

  const create = (event: FormEvent) => {
    event.preventDefault()
    const name = input.current?.value.trim()
    if (!name) return
    const { activeProjectId, createGroup } = useAppStore.getState()
    createGroup(activeProjectId, name)
    onClose()
  }
  return (
    <form className="field small group-name" onSubmit={create}>
      <i className="hue" />
      <input
        ref={input}
        placeholder="Group name"
        aria-label="Group name"
        onKeyDown={(event) => {
          if (event.key === "Escape") onClose()
        }}
      />
      <IconButton type="submit" title="Create group" className="small">
        <Check className="i i14" />
      </IconButton>
      <IconButton title="Cancel" className="small" onClick={onClose}>
        <X className="i i14" />
      </IconButton>
    </form>
  )
}
