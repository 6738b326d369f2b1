import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"

interface ChatRowFacts {
  readonly isShared: boolean
  readonly isAnswering: boolean
  /** The answer stands still until the user allows something. */
  readonly isHeld: boolean
  readonly projectName: string | undefined
}

/** What the phone's list says of a chat under its title. */
export function chatRowText(chat: Chat, { isShared, isAnswering, isHeld, projectName }: ChatRowFacts): string {
  const { cloudDocId, messages } = chat
  const parts = [
    isHeld ? "Waiting for your permission" : isAnswering && "Working…",
    cloudDocId && "Document chat",
    isShared && sharerOf(chat),
    projectName,
    messages.length > 0 ? countOf(messages.length, "message") : "Empty",
  ]
  return parts.filter(Boolean).join(" · ")
}

const sharerOf = ({ sharedRole, sharedOwner }: Chat) =>
  sharedRole === "owner" ? "Shared by you" : `Shared by ${sharedOwner || "a teammate"}`
