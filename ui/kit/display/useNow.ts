import { useEffect, useState } from "react"

const MINUTE_MS = 60_000

/** The time, again and again, for texts that say how long something takes or is away. Null while nobody needs it. */
export function useNow(everyMs: number | null = MINUTE_MS): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (everyMs === null) return
    const timer = setInterval(() => setNow(Date.now()), everyMs)
    return () => clearInterval(timer)
  }, [everyMs])
  return now
}
