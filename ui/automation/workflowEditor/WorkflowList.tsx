import { CalendarClock } from "lucide-react"
import { useAppStore } from "../../state/store.ts"
import { RunningMark } from "../RunningMark.tsx"

interface WorkflowListProps {
  activeId: string | undefined
  onSelect: (id: string) => void
}

export function WorkflowList({ activeId, onSelect }: WorkflowListProps) {
  const workflows = useAppStore((state) => state.workflows)
  const isLoaded = useAppStore((state) => state.workflowsLoaded)
  const schedules = useAppStore((state) => state.workflowSchedules)
  if (workflows.length === 0) return isLoaded ? <p className="none">No workflows yet. Create one with +.</p> : null
  return workflows.map(({ id, name, description, steps }) => {
    const schedule = schedules[id]
    return (
      <button
        key={id}
        type="button"
        className="entry"
        aria-current={id === activeId ? "true" : undefined}
        onClick={() => onSelect(id)}
      >
        <span className="entry-name">
          <b className="cut">{name}</b>
          {schedule?.running && <RunningMark />}
        </span>
        <span className="entry-text">{description || "No description"}</span>
        <small>
          {steps.length} step{steps.length === 1 ? "" : "s"}
          {schedule && (
            <>
              {" · "}
              <CalendarClock className="i i12" />
              {schedule.paused ? "paused" : schedule.label}
            </>
          )}
        </small>
      </button>
    )
  })
}
