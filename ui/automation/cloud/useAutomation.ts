import { useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { messageOf } from "../../../common/failure.ts"
import type { StoredCloudRoutine, Workflow } from "../../../common/records/automation.ts"
import type { Unsaved } from "../../../common/records/workspace.ts"
import { callServer } from "../../account/callServer.ts"
import { automationTimeZone } from "../../account/timeZones.ts"
import { useAppStore } from "../../state/store.ts"
import { automationKey, type FormKey, shownForm } from "../../state/unsaved/unsaved.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { listAutomations } from "../../state/workflowSchedules.ts"
import {
  type AutomationForm,
  applyAutomationToForm,
  buildAutomationPayload,
  emptyForm,
  isActiveAutomation,
  isByHand,
  runBlocker,
} from "./automationForm.ts"
import { automationContext, routineForWorkflow, routinesForWorkflow } from "./cloudRoutine.ts"

export interface AutomationOwner {
  /** As the user sees it. */
  readonly workflow: Workflow
  /** Stores the edits of the workflow, if there are any, and answers it as it is then. */
  readonly saveDoc: () => Promise<Workflow>
  /** Something has changed on the server. */
  readonly onActivity: () => void
}

type Task = "load" | "save" | "run"

/** The scheduled automation of a workflow on the server, and the form over it. Belongs to one workflow for good. */
export function useAutomation({ workflow, saveDoc, onActivity }: AutomationOwner) {
  /** Undefined while nobody knows whether there is one. */
  const [held, setHeld] = useState<StoredCloudRoutine | null>()
  const key = automationKey(useAppStore.getState().account, workflow.id)
  /** The form as the server has it, or as it had it when the user began to change it. */
  const [stored, setStored] = useState(() => typedInto(key)?.from ?? emptyForm)
  const { form, isEdited, change: patch, save: saveForm } = useUnsaved(key, stored)
  const [isOn, setIsOn] = useState(false)
  const [task, setTask] = useState<Task | null>("load")
  const [error, setError] = useState("")
  const toast = (text: string) => useAppStore.getState().pushToast({ kind: "success", text })

  const hold = (automation: StoredCloudRoutine | null) => {
    setHeld(automation)
    setIsOn(automation !== null && isActiveAutomation(automation))
    if (automation) setStored(applyAutomationToForm(automation, timezone(), stored))
  }
  const loadAutomation = async () => routineForWorkflow(await listAutomations(), workflow.id) ?? null

  const attempt = async (kind: Task, work: () => Promise<void>) => {
    setTask(kind)
    setError("")
    try {
      await work()
    } catch (failure) {
      setError(messageOf(failure))
    }
    setTask(null)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever the panel comes into view
  useEffect(() => {
    void attempt("load", async () => hold(await loadAutomation()))
  }, [])

  // The server switches it off at its limit, and a card in a chat schedules it. Saving a stale switch would undo that.
  const listed = useAppStore((state) => state.workflowSchedules[workflow.id])
  const isStale = listed?.label && (listed.routineId !== held?.id || listed.paused === isOn)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever the server's list has been read again
  useEffect(() => {
    if (isStale && !task) void attempt("load", async () => hold(await loadAutomation()))
    else if (listed && held) setHeld({ ...held, next_run_at: listed.nextRunAt })
  }, [listed])

  const saveAutomation = async (isForRun = false): Promise<StoredCloudRoutine> => {
    // After a failed load there may well be one already. A second one would run, and cost, beside it.
    const found = held === undefined ? await loadAutomation() : held
    const isNew = held === undefined && found !== null
    const current = isNew ? shownForm(typedInto(key), applyAutomationToForm(found, timezone(), stored)) : form
    const enabled = isNew ? isActiveAutomation(found) : isOn
    let answer: StoredCloudRoutine | null = null
    await saveForm(async () => {
      const context = automationContext(useAppStore.getState())
      const isPlanned = enabled || typedInto(key) !== undefined || (found && !isByHand(found))
      const payload = {
        ...buildAutomationPayload(await saveDoc(), current, enabled, context),
        // Nobody has asked for the schedule that an untouched form shows.
        ...(isForRun && !isPlanned && { trigger_kind: "manual" }),
      }
      answer = found ? await callServer("updateRoutine", found.id, payload) : await callServer("createRoutine", payload)
      if (!answer) throw new Error("Could not save the routine.")
      const saved = answer
      flushSync(() => hold(saved))
      return current
    })
    return answer!
  }

  const save = () =>
    attempt("save", async () => {
      const stored = await saveAutomation()
      toast(isActiveAutomation(stored) ? "Automation saved." : "Saved — flip the switch on when you want it to run.")
      onActivity()
    })

  const runAutomationNow = async () => {
    const blocker = runBlocker(form, workflow, Date.now(), timezone())
    if (blocker) return setError(blocker)
    await attempt("run", async () => {
      const { id } = await saveAutomation(true)
      await callServer("runRoutine", id)
      toast("Run started — it runs in the cloud now.")
      onActivity()
    })
  }

  const setAutomationEnabled = async (enabled: boolean) => {
    if (!held || isByHand(held)) return setIsOn(enabled)
    await attempt("save", async () => {
      const automation = enabled ? await callServer("resumeRoutine", held.id) : await pauseAll(workflow.id, held.id)
      if (automation) hold(automation)
      else setIsOn(enabled)
      onActivity()
      toast(
        enabled ? "Automation turned on." : "Turned off — nothing runs until you turn it back on. Past output is kept.",
      )
    })
  }

  /** Answers whether it is gone. */
  const remove = async (): Promise<boolean> => {
    let isGone = false
    await attempt("save", async () => {
      if (!held) return
      await callServer("deleteRoutine", held.id)
      isGone = true
      hold(null)
      onActivity()
      toast("Automation and its output deleted.")
    })
    return isGone
  }

  const isScheduled = Boolean(held && !isByHand(held))
  return {
    automation: held,
    form,
    /** What runs: the schedule on the server, and before there is one what saving would make. */
    schedule: isScheduled ? stored : form,
    /** The server goes on with its own schedule, whatever the form shows. */
    isHeldBack: isScheduled && isEdited,
    patch,
    isOn,
    task,
    error,
    save,
    runAutomationNow,
    setAutomationEnabled,
    remove,
  }
}

const timezone = (): string => automationTimeZone(useAppStore.getState().settings)

const typedInto = (key: FormKey) => useAppStore.getState().unsaved[key] as Unsaved<AutomationForm> | undefined

/** Pauses every scheduled automation of the workflow; answers the one that is shown. */
async function pauseAll(workflowId: string, shownId: string): Promise<StoredCloudRoutine | null> {
  const ids = routinesForWorkflow(await listAutomations(), workflowId).map(({ id }) => id)
  const paused = await Promise.all((ids.length > 0 ? ids : [shownId]).map((id) => callServer("pauseRoutine", id)))
  return paused.find((automation) => automation?.id === shownId) ?? paused[0] ?? null
}
