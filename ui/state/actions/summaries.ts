import type { Slice } from "../slice.ts"

export interface SummaryActions {
  summarizeChat: (chatId: string) => Promise<void>
  /** Folds the older part of the chat into its running summary. */
  compactChat: (chatId: string) => Promise<void>
}

export const summaryActions: Slice<SummaryActions> = () => ({}) as SummaryActions
