import { Clock } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import type { Routine } from "../../../common/records/automation.ts"
import { useNow } from "../../kit/display/useNow.ts"
import { useAppStore } from "../../state/store.ts"
import { ListEntry, PlaceholderEntries } from "../ListEntry.tsx"
import { formatNextRun } from "../schedule/describeSchedule.ts"

interface RoutineListProps {
  activeId: string | undefined
  onSelect: (id: string) => void
}

export function RoutineList({ activeId, onSelect }: RoutineListProps) {
  const routines = useAppStore((state) => state.routines)
  const isLoaded = useAppStore((state) => state.routinesLoaded)
  const now = useNow()
  if (routines.length === 0)
    return isLoaded ? <p className="none">No routines yet. Create one with +.</p> : <PlaceholderEntries count={2} />
  return routines.map((routine) => {
    const { id, name, description, prompt, running, runCount = 0 } = routine
    return (
      <ListEntry
        key={id}
        name={name}
        text={description || prompt.slice(0, 90) || "No prompt yet"}
        isActive={id === activeId}
        isRunning={running === true}
        onSelect={() => onSelect(id)}
      >
        <Clock className="i i12" />
        {nextRunLabel(routine, now)}
        {runCount > 0 && ` · ${countOf(runCount, "run")}`}
      </ListEntry>
    )
  })
}

const nextRunLabel = ({ enabled, nextRunAt }: Routine, now: number): string =>
  enabled ? formatNextRun(nextRunAt, now) : "off"
