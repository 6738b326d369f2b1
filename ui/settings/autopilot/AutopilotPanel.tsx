import { Play, Trash2, Zap } from "lucide-react"
import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { AutopilotSnapshot, AutopilotTask } from "../../../common/records/autopilot.ts"
import { getBridge } from "../../bridge.ts"
import { dateText } from "../../kit/display/facts.ts"
import { Button, ConfirmDialog, cx, IconButton } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { Entry } from "../Entry.tsx"
import { AssistantDesktopsPanel } from "./AssistantDesktopsPanel.tsx"
import { autopilotTriggerLabel } from "./triggerLabel.ts"

/** The programs that the agent wrote to run by themselves. */
export function AutopilotPanel() {
  const { autopilot } = getBridge() ?? {}
  const [snapshot, setSnapshot] = useState<AutopilotSnapshot | null>(null)
  useEffect(() => {
    const stop = autopilot?.onState?.(setSnapshot)
    void quietly(autopilot?.snapshot?.()).then((answer) => {
      // What was pushed meanwhile is newer.
      if (answer?.ok) setSnapshot((known) => known ?? answer)
    })
    return stop
  }, [autopilot])

  if (!autopilot) return <p className="faint">Autopilot runs in the desktop app.</p>
  if (!snapshot) return <p className="faint late">Loading…</p>
  const { paused, tasks, recent } = snapshot
  return (
    <div className="stack">
      <AssistantDesktopsPanel />
      <div className="entry-head">
        <div className={cx(tasks.length === 0 && "faint")}>{stateText(snapshot)}</div>
        {tasks.length > 0 && (
          <Button
            size="sm"
            variant="ghost"
            onClick={() => void quietly(paused ? autopilot.resume?.() : autopilot.pause?.())}
          >
            {paused ? "Resume" : "Pause everything"}
          </Button>
        )}
      </div>
      {tasks.length > 0 && (
        <ul className="entries">
          {tasks.map((task) => (
            <TaskEntry key={task.id} task={task} isPaused={paused} />
          ))}
        </ul>
      )}
      {recent.length > 0 && (
        <section>
          <h4>Recently</h4>
          <ol className="output">
            {recent.toReversed().map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same line may come twice
              <li key={index}>{line}</li>
            ))}
          </ol>
        </section>
      )}
    </div>
  )
}

function stateText({ paused, tasks }: AutopilotSnapshot): string {
  if (paused) return "Paused — nothing will run until you resume."
  const armed = tasks.filter(({ approved }) => approved).length
  if (!armed)
    return "No tasks yet. Ask the assistant to do something on a schedule and it will write one for you to approve."
  const running = tasks.some((task) => task.running) ? " · one is running now" : ""
  return `${countOf(armed, "task")} armed${running}.`
}

function TaskEntry({ task, isPaused }: { task: AutopilotTask; isPaused: boolean }) {
  const { id, name, approved, running, trusted, triggers } = task
  const [asks, setAsks] = useState(false)
  const marks = [!approved && "needs approval", running && "running", trusted && "trusted"].filter(Boolean)
  return (
    <Entry
      icon={<Zap className="i" />}
      name={name}
      mark={marks.map((mark) => (
        <small key={String(mark)} className="tag">
          {mark}
        </small>
      ))}
      detail={
        <>
          {triggers.map(autopilotTriggerLabel).join(" · ") || "no triggers"}
          <br />
          {historyText(task)}
        </>
      }
      actions={
        <>
          <IconButton
            title="Run now"
            disabled={!approved || isPaused}
            onClick={() => void quietly(getBridge()?.autopilot?.runNow?.(id))}
          >
            <Play className="i" />
          </IconButton>
          <IconButton title="Remove" danger onClick={() => setAsks(true)}>
            <Trash2 className="i" />
          </IconButton>
          <ConfirmDialog
            open={asks}
            danger
            title="Remove this task?"
            message={`Remove "${name}"? Its triggers are disarmed and its code is deleted.`}
            confirmLabel="Remove"
            onConfirm={() => void quietly(getBridge()?.autopilot?.remove?.(id))}
            onClose={() => setAsks(false)}
          />
        </>
      }
    />
  )
}

function historyText({ lastRun, runsToday, budget }: AutopilotTask): string {
  const today = runsToday ? ` · ${runsToday} of ${budget.runsPerDay} runs today` : ""
  if (!lastRun) return `Has not run yet${today}`
  const format = { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" } as const
  const time = dateText(lastRun.at, format)
  return `Last run ${time} — ${lastRun.ok ? "finished" : `stopped: ${lastRun.error || "error"}`}${today}`
}
