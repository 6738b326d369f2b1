import "./personalModel.css"
import { useEffect, useMemo, useState } from "react"
import type { ImprovementJob } from "../../../common/records/personalModel.ts"
import { useNow } from "../../kit/display/useNow.ts"
import { Button } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { askPersonalModel, type PersonalModelTarget, warn } from "./askPersonalModel.ts"
import { elapsedText, improvementText, isActive } from "./personalModelTexts.ts"

const POLL_MS = 5_000
const LEAST_PERCENT = 3

interface ImprovementCardProps extends PersonalModelTarget {
  compact?: boolean
  /** An improvement that was watched here has ended. */
  onSettled?: () => void
}

/** How far the latest improvement of a model is. Draws nothing while there is no news of one. */
export function PersonalModelImprovementCard({ family, modelId, compact, onSettled }: ImprovementCardProps) {
  const target = useMemo(() => ({ family, modelId }), [family, modelId])
  const [job, setJob] = useState<ImprovementJob>()
  const [watchedId, setWatchedId] = useState("")
  const [isStopping, setIsStopping] = useState(false)
  const isRunning = job !== undefined && isActive(job)
  const hasSettled = job !== undefined && !isRunning && job.id === watchedId
  const now = useNow(isRunning ? 1000 : null)

  useEffect(() => {
    let isOpen = true
    const read = async () => {
      const answer = await askPersonalModel<{ jobs: readonly ImprovementJob[] }>(target, "vrelJobs", [], 1)
      const latest = answer.ok ? answer.data.jobs[0] : undefined
      if (!isOpen || !latest) return
      setJob(latest)
      if (isActive(latest)) setWatchedId(latest.id)
    }
    void read()
    const timer = setInterval(() => void read(), POLL_MS)
    return () => {
      isOpen = false
      clearInterval(timer)
    }
  }, [target])

  useEffect(() => {
    if (!hasSettled) return
    void useAppStore.getState().refreshVrel()
    onSettled?.()
  }, [hasSettled, onSettled])

  const stop = async () => {
    setIsStopping(true)
    const answer = await askPersonalModel(target, "vrelCancelImprovement")
    setIsStopping(false)
    if (answer.ok) setJob((last) => last && { ...last, status: "canceled" })
    else warn(answer.error)
  }

  const text = job && improvementText(job, hasSettled, now)
  if (!text) return null
  return (
    <section className="card improvement">
      <b>{text.title}</b>
      <p>{text.line}</p>
      {isRunning && (
        <>
          <i className="progress">
            <i style={{ width: `${Math.max(LEAST_PERCENT, job.pct)}%` }} />
          </i>
          <footer className="ends">
            <small>{elapsedText(job, now)}</small>
            <Button
              variant="ghost"
              size="sm"
              title="Stop this improvement"
              disabled={isStopping}
              onClick={() => void stop()}
            >
              {isStopping ? "Stopping…" : "Stop"}
            </Button>
          </footer>
          {!compact && <small>This keeps going on its own — closing the app won't interrupt it.</small>}
        </>
      )}
    </section>
  )
}
