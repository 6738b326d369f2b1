import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { WorkflowRun } from "../../../common/records/automation.ts"
import { isRunActive } from "../../account/cloudRuns.ts"
import { listWorkflowCloudRuns, type WorkflowRuns } from "./workflowRuns.ts"

const ACTIVE_RELOAD_MS = 4_000
const IDLE_RELOAD_MS = 30_000

const activeAndNewestFirst = (a: WorkflowRun, b: WorkflowRun): number =>
  Number(isRunActive(b.status)) - Number(isRunActive(a.status)) || Date.parse(b.created_at) - Date.parse(a.created_at)

/** The runs of a workflow on the server, read again from time to time, more often while one goes on. */
export function useCloudRuns(workflowId: string) {
  const [found, setFound] = useState<WorkflowRuns>({ routineIds: [], runs: [] })
  const [isLoading, setIsLoading] = useState(true)
  /** Why the newest load found nothing out. */
  const [problem, setProblem] = useState("")
  const newest = useRef(0)
  const active = found.runs.filter(({ status }) => isRunActive(status))
  const hasActive = active.length > 0

  const reload = useCallback(async () => {
    const load = ++newest.current
    const answer = await listWorkflowCloudRuns(workflowId).catch(messageOf)
    // Loads overlap, and an older answer would take newer runs away again.
    if (load !== newest.current) return
    if (typeof answer !== "string") setFound({ ...answer, runs: answer.runs.toSorted(activeAndNewestFirst) })
    setProblem(typeof answer === "string" ? answer : "")
    setIsLoading(false)
  }, [workflowId])

  useEffect(() => void reload(), [reload])
  useEffect(() => {
    const timer = setInterval(() => void reload(), hasActive ? ACTIVE_RELOAD_MS : IDLE_RELOAD_MS)
    return () => clearInterval(timer)
  }, [reload, hasActive])
  return { ...found, active, isLoading, problem, reload }
}
