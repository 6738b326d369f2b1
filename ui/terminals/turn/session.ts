import type { Chat, CliEngineId } from "../../../common/records/chat.ts"

/** How a turn goes on with the agent's own session. */
export interface TurnSession {
  readonly sessionId?: string
  /** The session is another chat's, so it goes on in a copy. */
  readonly isBorrowed: boolean
  /** The agent knows nothing of this chat yet. */
  readonly isFresh: boolean
  /** The session was left behind, because the chat works elsewhere now. */
  readonly hasMoved: boolean
}

export function sessionOf(engine: CliEngineId, chat: Chat, parent: Chat | undefined, folder: string): TurnSession {
  const { claudeSessionId: known, cliSessionBorrowed, claudeSessionCwd } = chat
  const isBorrowed = Boolean(known && cliSessionBorrowed && isStillAtFork(engine, chat, parent))
  const hasMoved = Boolean(known && !cliSessionBorrowed && claudeSessionCwd && claudeSessionCwd !== folder)
  const sessionId = hasMoved || (cliSessionBorrowed && !isBorrowed) ? undefined : known
  if (sessionId) return { sessionId, isBorrowed, isFresh: false, hasMoved }
  // Grok's sessions have the names that they are given, which have to be UUIDs.
  const named = engine === "grok" ? { sessionId: crypto.randomUUID() } : {}
  return { ...named, isBorrowed: false, isFresh: true, hasMoved }
}

/** The parent's session holds what the fork has copied, and nothing more. */
function isStillAtFork(engine: CliEngineId, { claudeSessionId, forkPointIndex }: Chat, parent: Chat | undefined) {
  return (
    engine === "claude" && parent?.claudeSessionId === claudeSessionId && parent?.messages.length === forkPointIndex
  )
}

export const noSession = {
  claudeSessionId: undefined,
  claudeSessionCwd: undefined,
  cliSessionBorrowed: undefined,
  claudeStats: undefined,
} as const satisfies Partial<Chat>
