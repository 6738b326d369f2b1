import { ArrowRight, CalendarClock, CircleCheck } from "lucide-react"
import { useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { AppTrigger, CloudRoutine, Workflow } from "../../../common/records/automation.ts"
import { callServer } from "../../account/callServer.ts"
import { Button, SegmentedControl, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import { AppTriggersEditor } from "../apps/AppTriggersEditor.tsx"
import {
  automationContext,
  type CloudScheduleSpec,
  routineForWorkflow,
  scheduledRoutinePayload,
} from "../cloud/cloudRoutine.ts"
import { NoFilesHint, OnlyWhileOpenHint } from "../cloud/ServerLimits.tsx"
import { IntervalFields } from "../fields/IntervalFields.tsx"
import { parseClockValue } from "../fields/moments.ts"
import { TimeField } from "../fields/TimeField.tsx"
import { WeekdayButtons } from "../fields/WeekdayButtons.tsx"
import { openWorkflow } from "./openWorkflow.ts"
import { WorkspaceCard } from "./WorkspaceCard.tsx"
import type { CardOf } from "./workspaceCard.ts"

interface ScheduleForm {
  readonly trigger: "schedule" | "app"
  readonly kind: "interval" | "daily" | "weekly"
  readonly every: number
  readonly unit: "minutes" | "hours"
  readonly time: string
  readonly weekdays: readonly number[]
  readonly triggers: readonly AppTrigger[]
}

const usual: ScheduleForm = {
  trigger: "schedule",
  kind: "daily",
  every: 1,
  unit: "hours",
  time: "09:00",
  weekdays: [0, 1, 2, 3, 4],
  triggers: [],
}

/** The user decides when a workflow runs by itself; nothing is created before that. */
export function ScheduleWorkflowCard({ card: { workflowId, name, note } }: { card: CardOf<"workflow_setup"> }) {
  const workflow = useAppStore((state) => state.workflows.find(({ id }) => id === workflowId))
  const [form, setForm] = useState(usual)
  const [status, setStatus] = useState<"idle" | "saving" | "done">("idle")
  const [problem, setProblem] = useState("")
  const icon = <CalendarClock className="i i14" />

  if (!workflow) {
    return (
      <WorkspaceCard icon={icon} title="Schedule workflow">
        <p>This workflow was deleted.</p>
      </WorkspaceCard>
    )
  }
  if (status === "done") {
    return (
      <WorkspaceCard icon={<CircleCheck className="i i14 text-ok" />} title={`Scheduled · ${name}`}>
        <p>Schedule saved — manage it in the Workflows tab.</p>
        <footer>
          <Button variant="ghost" className="grow" onClick={() => openWorkflow(workflowId)}>
            Open <ArrowRight className="i i14" />
          </Button>
        </footer>
      </WorkspaceCard>
    )
  }
  const create = async () => {
    if (form.trigger === "app" && form.triggers.length === 0) return setProblem("Pick at least one app trigger first.")
    setStatus("saving")
    setProblem("")
    try {
      await scheduleWorkflow(workflow, scheduleOf(form))
      setStatus("done")
    } catch (error) {
      setProblem(messageOf(error))
      setStatus("idle")
    }
  }
  return (
    <WorkspaceCard icon={icon} title={`Schedule · ${name}`}>
      {note && <small>{note}</small>}
      <div className="schedule-form">
        <ScheduleFields form={form} patch={(fields) => setForm({ ...form, ...fields })} />
        <NoFilesHint />
        {problem && <p className="text-warn">{problem}</p>}
      </div>
      <footer>
        <Button disabled={status === "saving"} onClick={() => void create()}>
          {status === "saving" ? <Spinner /> : icon}
          {status === "saving" ? "Scheduling…" : "Create automation"}
        </Button>
      </footer>
    </WorkspaceCard>
  )
}

interface ScheduleFieldsProps {
  form: ScheduleForm
  patch: (fields: Partial<ScheduleForm>) => void
}

function ScheduleFields({ form, patch }: ScheduleFieldsProps) {
  const { trigger, kind, every, unit, time, weekdays, triggers } = form
  return (
    <>
      <SegmentedControl
        label="What starts it"
        value={trigger}
        onChange={(next) => patch({ trigger: next })}
        options={[
          { value: "schedule", label: "On a schedule" },
          { value: "app", label: "On an app event" },
        ]}
      />
      {trigger === "app" ? (
        <AppTriggersEditor triggers={triggers} onChange={(list) => patch({ triggers: list })} />
      ) : (
        <>
          <SegmentedControl
            label="Repeat"
            value={kind}
            onChange={(next) => patch({ kind: next })}
            options={[
              { value: "interval", label: "Every…" },
              { value: "daily", label: "Daily" },
              { value: "weekly", label: "Weekly" },
            ]}
          />
          {kind === "interval" ? (
            <div className="line">
              <IntervalFields
                every={every}
                unit={unit}
                units={["minutes", "hours"]}
                onEvery={(count) => patch({ every: count })}
                onUnit={(next) => patch({ unit: next })}
              />
            </div>
          ) : (
            <div className="line">
              At <TimeField value={time} onChange={(next) => patch({ time: next })} />
            </div>
          )}
          {kind === "weekly" && (
            <WeekdayButtons mayBeEmpty value={weekdays} onChange={(days) => patch({ weekdays: days })} />
          )}
          <OnlyWhileOpenHint />
        </>
      )}
    </>
  )
}

function scheduleOf({ trigger, kind, every, unit, time, weekdays, triggers }: ScheduleForm): CloudScheduleSpec {
  if (trigger === "app") return { kind: "app", appTriggers: triggers }
  if (kind === "interval") return { kind, everyMinutes: unit === "hours" ? every * 60 : every }
  const { hour: atHour, minute: atMinute } = parseClockValue(time)
  return kind === "weekly" ? { kind, atHour, atMinute, weekdays } : { kind, atHour, atMinute }
}

/**
 * What the card decides: when it runs, and that it runs the workflow as it is now, with the checks and limits that the user
 * has put into it since. The limits of an automation that is there already stay as the user set them.
 */
const decided = [
  "name",
  "model",
  "instruction",
  "workflow_json",
  "trigger_kind",
  "schedule_type",
  "interval_minutes",
  "at_hour",
  "at_minute",
  "weekdays",
  "app_triggers",
  "attached_apps",
  "end_at",
  "timezone",
  "enabled",
] as const satisfies readonly (keyof CloudRoutine)[]

async function scheduleWorkflow(workflow: Workflow, schedule: CloudScheduleSpec): Promise<void> {
  const state = useAppStore.getState()
  const body = scheduledRoutinePayload(workflow, automationContext(state), schedule)
  const existing = routineForWorkflow(await listAutomations(), workflow.id)
  if (existing) {
    const patch = Object.fromEntries(decided.flatMap((name) => (name in body ? [[name, body[name]]] : [])))
    await callServer("updateRoutine", existing.id, patch)
    await callServer("resumeRoutine", existing.id)
  } else {
    await callServer("createRoutine", body)
  }
  void state.refreshWorkflowSchedules()
  state.logEvent("routine_created", `Scheduled "${workflow.name}"`)
}
