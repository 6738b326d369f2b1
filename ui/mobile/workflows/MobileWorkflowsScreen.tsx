import { ChevronRight, Workflow as WorkflowIcon } from "lucide-react"
import { useEffect, useMemo } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Workflow } from "../../../common/records/automation.ts"
import { factsLine } from "../../kit/display/facts.ts"
import { useAppStore } from "../../state/store.ts"
import { MobileEmptyState, MobileListRow, MobileScreen } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { MobileWorkflowScreen } from "./MobileWorkflowScreen.tsx"

export function MobileWorkflowsScreen() {
  const workflows = useAppStore((state) => state.workflows)
  const sorted = useMemo(() => workflows.toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0)), [workflows])
  const hasDevices = useAppStore((state) => state.serverOffers.otherComputers)
  useEffect(() => void useAppStore.getState().refreshWorkflowSchedules(), [])
  return (
    <MobileScreen flush>
      {sorted.length === 0 && (
        <MobileEmptyState
          icon={<WorkflowIcon className="i" />}
          title="No workflows yet"
          body={
            hasDevices
              ? "Build one on desktop — or ask the assistant to create one — and it appears here, ready to run and watch from your phone."
              : "Build one in a wider window, or ask the assistant to create one."
          }
        />
      )}
      {sorted.map((workflow) => (
        <WorkflowRow key={workflow.id} workflow={workflow} />
      ))}
    </MobileScreen>
  )
}

function WorkflowRow({ workflow }: { workflow: Workflow }) {
  const { id, name, steps } = workflow
  const { push } = useMobileNav()
  const schedule = useAppStore((state) => state.workflowSchedules[id])
  const facts = [
    countOf(steps.length, "step"),
    schedule?.running && "Running now",
    schedule?.label && (schedule.paused ? "paused" : schedule.label),
  ]
  return (
    <MobileListRow
      icon={<WorkflowIcon className="i" />}
      title={name}
      sub={factsLine(facts)}
      trailing={<ChevronRight className="i" />}
      onClick={() => push(`flow:${id}`, <MobileWorkflowScreen workflow={workflow} />)}
    />
  )
}
