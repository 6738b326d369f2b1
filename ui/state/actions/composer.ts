import type { VideoMark } from "../../../common/records/chat.ts"
import { withoutKey } from "../changes.ts"
import type { Slice } from "../slice.ts"

/** What the message box of a chat holds. */
export interface ComposerActions {
  setChatDraft: (chatId: string, text: string) => void
  clearChatDraft: (chatId: string) => void
  setReplyQuote: (chatId: string, excerpt: string) => void
  clearReplyQuote: (chatId: string) => void
  setVideoMark: (chatId: string, mark?: VideoMark | null) => void
}

export const composerActions: Slice<ComposerActions> = (set) => ({
  setChatDraft: (chatId, text) =>
    set(({ drafts }) => {
      if ((drafts[chatId] ?? "") === text) return {}
      return { drafts: text ? { ...drafts, [chatId]: text } : withoutKey(drafts, chatId) }
    }),
  clearChatDraft: (chatId) => set(({ drafts }) => ({ drafts: withoutKey(drafts, chatId) })),

  setReplyQuote: (chatId, excerpt) =>
    set(({ replyQuotes }) => ({ replyQuotes: { ...replyQuotes, [chatId]: excerpt } })),
  clearReplyQuote: (chatId) => set(({ replyQuotes }) => ({ replyQuotes: withoutKey(replyQuotes, chatId) })),

  setVideoMark: (chatId, mark) =>
    set(({ videoMarks }) => {
      if (!mark) return { videoMarks: withoutKey(videoMarks, chatId) }
      const stored = videoMarks[chatId]
      // A playing video reports its position many times a second.
      const same = stored?.docId === mark.docId && Math.floor(stored.seconds) === Math.floor(mark.seconds)
      return same ? {} : { videoMarks: { ...videoMarks, [chatId]: mark } }
    }),
})
