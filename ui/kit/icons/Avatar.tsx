import { useState } from "react"
import { avatarColor, initialsOf } from "../display/people.ts"

interface AvatarProps {
  email?: string | null | undefined
  name?: string | null | undefined
  avatarUrl?: string | null | undefined
  size?: number
  /** The colour of the person's marks in a shared text. */
  ring?: string | undefined
  /** By default the address. */
  title?: string | undefined
}

export function Avatar({ email, name, avatarUrl, size = 28, ring, title = email ?? undefined }: AvatarProps) {
  const [hasFailed, setHasFailed] = useState(false)
  const box = { width: size, height: size, boxShadow: ring && `0 0 0 2px ${ring}` }
  if (avatarUrl && !hasFailed) {
    return (
      <img
        className="avatar"
        src={avatarUrl}
        alt={name || email || ""}
        title={title}
        referrerPolicy="no-referrer"
        style={box}
        onError={() => setHasFailed(true)}
      />
    )
  }
  const background = ring ?? avatarColor(email || name || "?")
  return (
    <span className="avatar" title={title} style={{ ...box, background, fontSize: Math.round(size * 0.38) }}>
      {initialsOf(name, email)}
    </span>
  )
}
