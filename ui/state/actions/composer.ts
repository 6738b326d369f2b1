import type { VideoMark } from "../../../common/records/chat.ts"
import type { Slice } from "../slice.ts"

/** What the message box of a chat holds. */
export interface ComposerActions {
  setChatDraft: (chatId: string, text: string) => void
  clearChatDraft: (chatId: string) => void
  setReplyQuote: (chatId: string, excerpt: string) => void
  clearReplyQuote: (chatId: string) => void
  setVideoMark: (chatId: string, mark?: VideoMark | null) => void
}

export const composerActions: Slice<ComposerActions> = () => ({}) as ComposerActions
