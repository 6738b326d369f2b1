import type { Account } from "../../common/records/account.ts"
import type { Chat, ChatMessage } from "../../common/records/chat.ts"
import { messageAuthor } from "./messageAuthor.ts"
import { awaitedBy } from "./waitingSteps.ts"

const MINUTE_MS = 60_000

// These change with every piece of an answer.
const notListed = {
  messages: undefined,
  artifacts: undefined,
  updatedAt: undefined,
  liveTurnCostUsd: undefined,
  helperCost: undefined,
  claudeStats: undefined,
} satisfies { readonly [field in keyof Chat]?: undefined }

// A chat is never changed in place, so a signature holds for as long as the object lives.
const chatSignatureCache = new WeakMap<Chat, string>()

/** Changes exactly when a list has to draw the chat again. */
export function chatSignature(chat: Chat): string {
  const cached = chatSignatureCache.get(chat)
  if (cached !== undefined) return cached
  const listed = JSON.stringify({ ...chat, ...notListed })
  const minute = Math.floor((chat.updatedAt || 0) / MINUTE_MS)
  const signature = `${listed}|${openQuestion(chat) ? 1 : 0}|${minute}`
  chatSignatureCache.set(chat, signature)
  return signature
}

/** Whether the agent's last message asks the user something, and not somebody else in a shared chat. */
export function awaitsAnswer(chat: Chat, account: Pick<Account, "id" | "email"> | null): boolean {
  const asked = openQuestion(chat)
  return asked !== undefined && messageAuthor(chat, asked.id, account).isUser
}

function openQuestion({ messages }: Chat): ChatMessage | undefined {
  const last = messages.at(-1)
  const asks = last?.segments.some((segment) => awaitedBy(segment) === "answer")
  return asks && last?.role === "assistant" ? last : undefined
}
