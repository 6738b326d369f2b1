import "../collab.css"
import { AnimatePresence, m } from "framer-motion"
import { Avatar } from "../../kit/icons/Avatar.tsx"
import type { CollabPeer } from "../session/presence.ts"

interface TypingIndicatorProps {
  /** Everybody who has the chat open. */
  peers: readonly CollabPeer[]
  /** The height of the message box that it stands on, in pixels. */
  above: number
}

const MAX_AVATARS = 3

/** Says who else is writing in a shared chat. */
export function TypingIndicator({ peers, above }: TypingIndicatorProps) {
  const typing = peers.filter((peer) => peer.typing)
  return (
    <AnimatePresence>
      {typing.length > 0 && (
        <m.p
          className="typing"
          role="status"
          style={{ bottom: above - 28 }}
          initial={{ opacity: 0, y: 6 }}
          animate={{ opacity: 1, y: 0 }}
          exit={{ opacity: 0, y: 4 }}
          transition={{ duration: 0.18 }}
        >
          <span className="avatars">
            {typing.slice(0, MAX_AVATARS).map(({ clientId, email, name, avatarUrl, color }) => (
              <Avatar key={clientId} email={email} name={name} avatarUrl={avatarUrl} size={18} ring={color} />
            ))}
          </span>
          <span className="cut">{typingText(typing)}</span>
          <span className="typing-dots" aria-hidden="true">
            <i />
            <i />
            <i />
          </span>
        </m.p>
      )}
    </AnimatePresence>
  )
}

function typingText(typing: readonly Pick<CollabPeer, "name">[]): string {
  const [one = "", other] = typing.map(({ name }) => name.split(/\s/)[0] || name)
  if (typing.length > 2) return `${typing.length} people are typing`
  return other === undefined ? `${one} is typing` : `${one} and ${other} are typing`
}
