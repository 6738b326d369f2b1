import type { ComponentType } from "react"
import type { ChatMessage, SegmentKind, SegmentOf } from "../../../common/records/chat.ts"
import { WorkspaceCardView } from "../../automation/workspaceCards/WorkspaceCardView.tsx"
import { ArtifactCard } from "./ArtifactCard.tsx"
import { CliErrorCard } from "./CliErrorCard.tsx"
import { CompactionMark } from "./CompactionMark.tsx"
import { DeepDiveCard } from "./DeepDiveCard.tsx"
import { DesktopSetupCard } from "./DesktopSetupCard.tsx"
import { PlanCard } from "./PlanCard.tsx"
import { QuestionCard } from "./QuestionCard.tsx"
import { SignInCard } from "./SignInCard.tsx"
import { StatsCard } from "./StatsCard.tsx"
import { TaskApprovalCard } from "./TaskApprovalCard.tsx"
import { TasksCard } from "./TasksCard.tsx"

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

export const cards: { readonly [Kind in CardKind]: ComponentType<CardProps<Kind>> } = {
  approval: PlanCard,
  artifact: ArtifactCard,
  cli_error: CliErrorCard,
  compaction: CompactionMark,
  deepdive: DeepDiveCard,
  desktopsetup: DesktopSetupCard,
  question: QuestionCard,
  signin: SignInCard,
  stats: StatsCard,
  task_approval: TaskApprovalCard,
  tasks: TasksCard,
  workspace: WorkspaceCardView,
}
