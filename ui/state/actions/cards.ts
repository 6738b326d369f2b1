import type { HostResult } from "../../../common/records/account.ts"
import type { Slice } from "../slice.ts"

/** What the user answers on the cards of the transcript. */
export interface CardActions {
  answerQuestion: (chatId: string, messageId: string, segmentIndex: number, answer: string) => void
  dismissTaskSuggestion: (chatId: string, messageId: string, taskId: string) => void
  /** Answers the new chat's id, or "". */
  startTaskSuggestion: (chatId: string, messageId: string, taskId: string) => string
  finishDesktopSetup: (chatId: string, messageId: string, segmentIndex: number) => Promise<void>
  resolvePlanApproval: (token: string, approved: boolean, feedback?: string) => void
  resolveTaskApproval: (token: string, approved: boolean) => void
  resolveToolApproval: (token: string, approved: boolean) => void
  /** Null skips the card. The password goes to the host alone. */
  submitSignIn: (
    chatId: string,
    messageId: string,
    segmentIndex: number,
    answer: { readonly username: string; readonly password: string } | null,
  ) => Promise<HostResult>
}

export const cardActions: Slice<CardActions> = () => ({}) as CardActions
