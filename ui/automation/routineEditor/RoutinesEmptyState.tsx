import { CalendarClock } from "lucide-react"
import { Button, EmptyState } from "../../kit/index.ts"

export function RoutinesEmptyState({ onCreate }: { onCreate: () => void }) {
  return (
    <EmptyState
      icon={<CalendarClock className="i" />}
      title="No routines yet"
      action={<Button onClick={onCreate}>New routine</Button>}
    >
      A routine sends the same prompt on a schedule, on this machine — into a fresh chat each time, or into one
      conversation it keeps going until the context fills up.
    </EmptyState>
  )
}
