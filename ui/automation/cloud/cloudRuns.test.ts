import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type {
  CloudRoutine,
  CloudRunProgress,
  StoredCloudRoutine,
  Workflow,
} from "../../../common/records/automation.ts"
import { runWorkflowInCloud } from "./runWorkflowInCloud.ts"
import { listWorkflowCloudRuns } from "./workflowRuns.ts"

const workflow: Workflow = {
  id: "wf_1",
  name: "Digest",
  steps: [
    { id: "a", type: "llm", title: "Read", instructions: "Read" },
    { id: "b", type: "subagent", title: "Look", agents: [] },
  ],
}

/** The account's server: what a test does not say, it answers with nothing. */
let answers: Record<string, (...args: never[]) => unknown>
let called: string[]

beforeEach(() => {
  vi.useFakeTimers()
  answers = {}
  called = []
  vi.stubGlobal("pmr", {
    async api(method: string, ...args: never[]) {
      called.push(method)
      return { ok: true, data: (await answers[method]?.(...args)) ?? null }
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function run(progress: (minutes: number) => Partial<CloudRunProgress>, isAborted = () => false) {
  const rows: string[] = []
  const startedAt = Date.now()
  answers.createRoutine = () => ({ id: "auto" })
  answers.runRoutine = () => ({ id: "run" })
  answers.runProgress = () => ({ step_total: 2, ...progress((Date.now() - startedAt) / 60_000) })
  const result = runWorkflowInCloud(workflow, "", {
    models: [],
    orAll: [],
    timezone: "UTC",
    isAborted,
    callbacks: {
      onToolBegin: (call) => void rows.push(JSON.parse(call.arguments).command),
      onToolEnd: (_call, text) => void rows.push(text),
    },
  })
  await vi.advanceTimersByTimeAsync(20 * 60_000)
  return { result: await result, rows }
}

test("a run is followed step by step until it ends", async () => {
  const { result, rows } = await run((minutes) =>
    minutes < 1
      ? { status: "running", step_index: minutes < 0.5 ? 0 : 1 }
      : { status: "succeeded", step_index: 1, output_text: "All done." },
  )
  expect(result).toMatchObject({ ok: true, output: "All done.", runId: "run" })
  expect(rows).toEqual([
    "Submitting “Digest” to the cloud",
    "done",
    "Read · step 1 of 2",
    "done",
    "Look · step 2 of 2",
    "done",
  ])
})

test.each([
  ["waits for the user", { status: "waiting", awaiting_output: "Draft" }, { ok: true, awaitingApproval: true }],
  ["never starts", { status: "queued" }, { ok: false, stillRunning: true }],
  ["takes long", { status: "running", output_text: "So far" }, { ok: true, stillRunning: true, output: "So far" }],
  ["fails", { status: "failed", error: "No credit" }, { ok: false, error: "No credit" }],
] as const)("a run that %s is answered for", async (_name, progress, answer) => {
  expect((await run(() => progress)).result).toMatchObject(answer)
})

test("a stopped run is stopped on the server too", async () => {
  let polls = 0
  const { result } = await run(
    () => ({ status: "running" }),
    () => polls++ > 2,
  )
  expect(result.error).toBe("Stopped at your request.")
  expect(called).toContain("controlRun")
})

test("a run on demand keeps the limits of the schedule, and there is one at a time", async () => {
  const scheduled = { id: "s", instruction: "[wf:wf_1]", workflow_json: "{}", max_cost_credits_per_run: 500 }
  const onDemand = { id: "d", instruction: "[wfrun:wf_1]", workflow_json: "{}" }
  const other = { id: "o", instruction: "[wf:wf_12]", workflow_json: "{}" }
  const sent: CloudRoutine[] = []
  let status = "succeeded"
  answers.listRoutines = () => ({ routines: [onDemand, other, scheduled] as StoredCloudRoutine[] })
  answers.routineRuns = (id: string) => ({ runs: [{ id: `run of ${id}`, status }] })
  answers.updateRoutine = (id: string, body: CloudRoutine) => {
    sent.push(body)
    return { id }
  }
  await run(() => ({ status: "succeeded" }))
  expect(sent).toMatchObject([{ max_cost_credits_per_run: 500, enabled: false, trigger_kind: "manual" }])
  expect(await listWorkflowCloudRuns("wf_1")).toMatchObject({
    routineIds: ["s", "d"],
    runs: [{ id: "run of s" }, { id: "run of d" }],
  })

  status = "waiting"
  const { result } = await run(() => ({ status: "succeeded" }))
  expect(result.error).toContain("already has a run in flight (waiting)")
})
