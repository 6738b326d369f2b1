import { Clock } from "lucide-react"
import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Routine } from "../../../common/records/automation.ts"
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
  const now = useMinutes()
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

const MINUTE_MS = 60_000

/** The time, again every minute, for texts that say how long it is until something. */
function useMinutes(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}
