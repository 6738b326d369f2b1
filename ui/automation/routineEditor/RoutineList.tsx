import { Clock } from "lucide-react"
import { useEffect, useState } from "react"
import type { Routine } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"
import { RunningMark } from "../RunningMark.tsx"
import { formatNextRun } from "../schedule/describeSchedule.ts"

interface RoutineListProps {
  activeId: string | undefined
  onSelect: (id: string) => void
}

export function RoutineList({ activeId, onSelect }: RoutineListProps) {
  const routines = useAppStore((state) => state.routines)
  const isLoaded = useAppStore((state) => state.routinesLoaded)
  const now = useMinutes()
  if (routines.length === 0) return isLoaded ? <p className="none">No routines yet. Create one with +.</p> : null
  return routines.map((routine) => {
    const { id, name, description, prompt, running, runCount = 0 } = routine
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
          {running && <RunningMark />}
        </span>
        <span className="entry-text">{description || prompt.slice(0, 90) || "No prompt yet"}</span>
        <small>
          <Clock className="i i12" />
          {nextRunLabel(routine, now)}
          {runCount > 0 && ` · ${runCount} run${runCount === 1 ? "" : "s"}`}
        </small>
      </button>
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
