import { useCallback, useEffect, useRef, useState } from "react"
import { isRunActive } from "../../account/cloudRuns.ts"
import { quietly } from "../../state/quietly.ts"
import { listWorkflowCloudRuns, type WorkflowRuns } from "./workflowRuns.ts"

const ACTIVE_RELOAD_MS = 4_000
const IDLE_RELOAD_MS = 30_000

/** The runs of a workflow on the server, read again from time to time, more often while one goes on. */
export function useCloudRuns(workflowId: string) {
  const [found, setFound] = useState<WorkflowRuns>({ routineIds: [], runs: [] })
  const [isLoading, setIsLoading] = useState(true)
  const newest = useRef(0)
  const active = found.runs.filter(({ status }) => isRunActive(status))
  const hasActive = active.length > 0

  const reload = useCallback(async () => {
    const load = ++newest.current
    const answer = await quietly(listWorkflowCloudRuns(workflowId))
    // Loads overlap, and an older answer would take newer runs away again.
    if (load !== newest.current) return
    if (answer) setFound(answer)
    setIsLoading(false)
  }, [workflowId])

  useEffect(() => void reload(), [reload])
  useEffect(() => {
    const timer = setInterval(() => void reload(), hasActive ? ACTIVE_RELOAD_MS : IDLE_RELOAD_MS)
    return () => clearInterval(timer)
  }, [reload, hasActive])
  return { ...found, active, isLoading, reload }
}
