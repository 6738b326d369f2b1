import type { SegmentOf } from "../../../common/records/chat.ts"
import { ChatSearchCard } from "./ChatSearchCard.tsx"
import { LibraryListCard } from "./LibraryListCard.tsx"
import { ScheduleWorkflowCard } from "./ScheduleWorkflowCard.tsx"
import { WorkflowCard } from "./WorkflowCard.tsx"
import { WorkspaceMapCard } from "./WorkspaceMapCard.tsx"
import type { WorkspaceCardData } from "./workspaceCard.ts"

/** A card that the Assistant's workspace tools put into an answer. */
export function WorkspaceCardView({ segment }: { segment: SegmentOf<"workspace"> }) {
  // The record was written by the tools of this application, which know no other forms.
  const card = segment.card as unknown as WorkspaceCardData
  switch (card.type) {
    case "map":
      return <WorkspaceMapCard />
    case "search":
      return <ChatSearchCard card={card} />
    case "workflow":
      return <WorkflowCard card={card} />
    case "workflow_setup":
      return <ScheduleWorkflowCard card={card} />
    default:
      return <LibraryListCard card={card} />
  }
}
