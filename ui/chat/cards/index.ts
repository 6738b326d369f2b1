import type { ComponentType } from "react"
import type { ChatMessage, SegmentKind, SegmentOf } from "../../../common/records/chat.ts"
import { PlanCard } from "./PlanCard.tsx"
import { QuestionCard } from "./QuestionCard.tsx"
import { TaskApprovalCard } from "./TaskApprovalCard.tsx"

/** What the agent puts between its texts. Texts, steps and the context of a question are drawn by the transcript. */
export type CardKind = Exclude<SegmentKind, "text" | "thinking" | "tools" | "context">

export interface CardProps<Kind extends CardKind> {
  chatId: string
  message: ChatMessage
  /** The place among the message's segments, by which the store finds the card. */
  index: number
  segment: SegmentOf<Kind>
  /** False: nobody would hear an answer, or it is not the user's to give. */
  enabled: boolean
}

export const cards: { readonly [Kind in CardKind]?: ComponentType<CardProps<Kind>> } = {
  approval: PlanCard,
  question: QuestionCard,
  task_approval: TaskApprovalCard,
}
