import type { Chat } from "../../common/records/chat.ts"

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
  const signature = `${listed}|${awaitsAnswer(chat) ? 1 : 0}|${minute}`
  chatSignatureCache.set(chat, signature)
  return signature
}

/** Whether the agent's last message asks the user something. */
export function awaitsAnswer(chat: Chat): boolean {
  const last = chat.messages.at(-1)
  return last?.role === "assistant" && last.segments.some((segment) => segment.kind === "question" && !segment.answered)
}
