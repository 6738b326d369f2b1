import { CalendarClock } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import { useAppStore } from "../../state/store.ts"
import { ListEntry, PlaceholderEntries } from "../ListEntry.tsx"

interface WorkflowListProps {
  activeId: string | undefined
  onSelect: (id: string) => void
}

export function WorkflowList({ activeId, onSelect }: WorkflowListProps) {
  const workflows = useAppStore((state) => state.workflows)
  const isLoaded = useAppStore((state) => state.workflowsLoaded)
  const schedules = useAppStore((state) => state.workflowSchedules)
  if (workflows.length === 0)
    return isLoaded ? <p className="none">No workflows yet. Create one with +.</p> : <PlaceholderEntries count={3} />
  return workflows.map(({ id, name, description, steps }) => {
    const schedule = schedules[id]
    return (
      <ListEntry
        key={id}
        name={name}
        text={description || "No description"}
        isActive={id === activeId}
        isRunning={schedule?.running === true}
        onSelect={() => onSelect(id)}
      >
        {countOf(steps.length, "step")}
        {schedule?.label && (
          <>
            {" · "}
            <CalendarClock className="i i12" />
            {schedule.paused ? "paused" : schedule.label}
          </>
        )}
      </ListEntry>
    )
  })
}
