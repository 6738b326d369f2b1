import type { Slice } from "../slice.ts"

export interface ForkOptions {
  readonly title?: string
  readonly forkedFromMessageId?: string
  /** True unless false. */
  readonly activate?: boolean
}

/** Each answers the new chat's id, or "" when nothing could be forked. */
export interface ForkActions {
  forkChat: (chatId: string, count?: number, options?: ForkOptions) => string
  forkFromMessage: (chatId: string, messageId: string, options?: { readonly activate?: boolean }) => string
  editAndFork: (chatId: string, messageId: string, newText: string) => string
  retryMessage: (chatId: string, messageId: string) => string
}

export const forkActions: Slice<ForkActions> = () => ({}) as ForkActions
