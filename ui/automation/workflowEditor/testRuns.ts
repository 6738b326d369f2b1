import { nanoid } from "nanoid"
import { create } from "zustand"
import { messageOf } from "../../../common/failure.ts"
import type { Workflow } from "../../../common/records/automation.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { withoutKey } from "../../state/changes.ts"
import { stopSteps } from "../../state/stopSteps.ts"
import { useAppStore } from "../../state/store.ts"
import { scriptToolPermission } from "../../tools/permissions.ts"
import { runWorkflowLocally } from "../workflows/runWorkflow.ts"
import { withBegun, withEnded } from "./traceSteps.ts"

export interface TestRun {
  readonly trace: readonly ToolStep[]
  readonly result: TestResult | null
  /** Until it has ended. Its user may be in a chat with another folder by then. */
  readonly atWork?: { readonly folder: string; readonly stop: () => void } | undefined
}

interface TestResult {
  readonly kind: "ok" | "cut-off" | "bad"
  readonly text: string
  readonly file?: string | undefined
  readonly note?: string | undefined
}

const NEW_RUN: TestRun = { trace: [], result: null }

/**
 * The test runs whose panels are open, by the ids of their workflows. They outlive every view: whoever looks elsewhere
 * meanwhile finds the panel as it was. Closing it ends its run.
 */
export const useTestRuns = create<Readonly<Record<string, TestRun>>>()(() => ({}))

/** Opens the panel, or closes it. */
export function toggleTestRun(workflowId: string): void {
  const runs = useTestRuns.getState()
  const run = runs[workflowId]
  run?.atWork?.stop()
  useTestRuns.setState(run ? withoutKey(runs, workflowId) : { ...runs, [workflowId]: NEW_RUN }, true)
}

/** Runs the workflow as it is given, saved or not. */
export async function startTestRun(workflow: Workflow, input: string, folder: string): Promise<void> {
  const { id } = workflow
  const caller = `test_${nanoid(8)}`
  let isStopped = false
  const stop = () => {
    isStopped = true
    stopSteps(caller)
  }
  const atWork = { folder, stop }
  const change = (fields: (run: TestRun) => Partial<TestRun>) =>
    useTestRuns.setState((runs) => {
      const run = runs[id]
      // The panel may have been closed, and opened for another run.
      return run?.atWork === atWork ? { [id]: { ...run, ...fields(run) } } : runs
    })
  const stopWatching = useAppStore.subscribe(({ workflows }) => {
    if (!isStopped && !workflows.some((known) => known.id === id)) stop()
  })
  useTestRuns.setState({ [id]: { ...NEW_RUN, atWork } })
  let result: TestResult
  try {
    const { ok, output, isCutOff, file, note, error } = await runWorkflowLocally(workflow, input, {
      folder,
      meta: { subAgentId: caller },
      callbacks: {
        onToolBegin: (call) => change(({ trace }) => ({ trace: withBegun(trace, call) })),
        onToolEnd: ({ id }, result, isDone) => change(({ trace }) => ({ trace: withEnded(trace, id, result, isDone) })),
        registerCancel() {},
      },
      isAborted: () => isStopped,
      gateTool: (name, args) => scriptToolPermission("auto", name, args, folder),
    })
    const kind = ok ? "ok" : isCutOff ? "cut-off" : "bad"
    result = { kind, text: kind === "bad" ? error || "failed" : output, file, note }
  } catch (error) {
    result = { kind: "bad", text: messageOf(error) }
  }
  stopWatching()
  change(() => ({ result, atWork: undefined }))
}
