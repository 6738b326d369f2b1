import { countOf } from "../../../common/countOf.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { factsLine } from "../../kit/display/facts.ts"

interface ChatRowFacts {
  readonly messageCount: number
  readonly isShared: boolean
  readonly isAnswering: boolean
  /** The answer stands still until the user allows something. */
  readonly isHeld: boolean
  /** The answer has ended with a question to the user. */
  readonly isAsked: boolean
  readonly projectName: string | undefined
}

/** What the phone's list says of a chat under its title. */
export function chatRowText(chat: Chat, facts: ChatRowFacts): string {
  const { messageCount, isShared, isAnswering, isHeld, isAsked, projectName } = facts
  const parts = [
    isHeld ? "Waiting for your permission" : isAnswering ? "Working…" : isAsked && "Waiting for your answer",
    chat.cloudDocId && "Document chat",
    isShared && sharerOf(chat),
    projectName,
    messageCount > 0 ? countOf(messageCount, "message") : "Empty",
  ]
  return factsLine(parts)
}

const sharerOf = ({ sharedRole, sharedOwner }: Chat) =>
  sharedRole === "owner" ? "Shared by you" : `Shared by ${sharedOwner || "a teammate"}`
