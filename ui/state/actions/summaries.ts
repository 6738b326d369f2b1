import { nanoid } from "nanoid"
import { countOf } from "../../../common/countOf.ts"
import { messageOf } from "../../../common/failure.ts"
import type { Chat, ChatMessage } from "../../../common/records/chat.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { quickComplete } from "../../models/oneShot.ts"
import { changeChat } from "../changes.ts"
import { chatSummaryLine, messageText } from "../chatText.ts"
import { pageService } from "../services.ts"
import type { Slice } from "../slice.ts"

export interface SummaryActions {
  summarizeChat: (chatId: string) => Promise<void>
  /** Folds the older part of the chat into its running summary. */
  compactChat: (chatId: string) => Promise<void>
}

const MAX_TRANSCRIPT_CHARS = 8_000
const SUMMARY_PROMPT =
  "You summarize a conversation between a user and an AI assistant. Reply with 1–2 concise plain-text sentences capturing what was asked and what the assistant concluded or produced. No preamble, no markdown, no quotes."

export const summaryActions: Slice<SummaryActions> = (set, get) => ({
  async summarizeChat(chatId) {
    const chat = get().chats[chatId]
    if (!chat) return
    const isBusy = (busy: boolean) => set(({ summarizing }) => ({ summarizing: { ...summarizing, [chatId]: busy } }))
    isBusy(true)
    try {
      const transcript = summaryTranscript(chat)
      const written = transcript ? await quickComplete(SUMMARY_PROMPT, transcript) : ""
      set((state) => changeChat(state, chatId, (now) => ({ summary: written || chatSummaryLine(now) })))
    } catch (error) {
      console.warn("A chat could not be summarized.", error)
      set((state) => changeChat(state, chatId, (now) => (now.summary ? {} : { summary: chatSummaryLine(now) })))
    } finally {
      isBusy(false)
    }
  },

  async compactChat(chatId) {
    if (!get().chats[chatId]) return
    const folded = await pageService("compactHistory")?.(chatId).catch((error) => messageOf(error))
    if (typeof folded === "string") {
      get().pushToast({ kind: "warn", text: folded })
      return
    }
    if (!folded) {
      get().pushToast({ kind: "info", text: "Nothing to compact yet — the conversation is still short." })
      return
    }
    const now = Date.now()
    const { summary, messageCount, tokensBefore } = folded
    const mark: ChatMessage = {
      id: nanoid(),
      role: "assistant",
      createdAt: now,
      segments: [
        {
          kind: "compaction",
          summary,
          messageCount,
          ...(tokensBefore === undefined ? {} : { tokensBefore }),
          auto: false,
          at: now,
        },
      ],
    }
    set((state) => changeChat(state, chatId, ({ messages }) => ({ messages: [...messages, mark], updatedAt: now })))
    const messages = countOf(messageCount, "earlier message")
    get().pushToast({ kind: "success", text: `Context compacted — ${messages} summarized.` })
  },
})

/** What was said, of the finished messages alone. */
function summaryTranscript(chat: Chat): string {
  const transcript = chat.messages
    .filter(({ streaming }) => !streaming)
    .map((message) => ({ who: message.role === "user" ? "User" : "Assistant", text: messageText(message) }))
    .filter(({ text }) => text.trim())
    .map(({ who, text }) => `${who}: ${text}`)
    .join("\n\n")
  // Branches have their beginning in common.
  return withoutMiddle(transcript, MAX_TRANSCRIPT_CHARS, { head: 1 / 4 })
}
