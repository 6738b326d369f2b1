import { act } from "react"
import { createRoot } from "react-dom/client"
import { afterEach, expect, test, vi } from "vitest"
import type { Workflow } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"
import { useAutomation } from "./useAutomation.ts"

const workflow: Workflow = {
  id: "wf_1",
  name: "Digest",
  steps: [{ id: "a", type: "llm", title: "Read", instructions: "Read" }],
}
const existing = {
  id: "auto",
  instruction: "[wf:wf_1]",
  workflow_json: "{}",
  enabled: true,
  status: "active",
  trigger_kind: "schedule",
  schedule_type: "monthly",
  day_of_month: 12,
}

let panel: ReturnType<typeof useAutomation>
function Panel() {
  panel = useAutomation({ workflow, saveDoc: async () => workflow, onActivity() {} })
  return null
}

afterEach(() => vi.unstubAllGlobals())

test("after a failed load the automation that is there is changed, not joined by a second one", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const sent: [string, unknown][] = []
  let isOnline = false
  vi.stubGlobal("pmr", {
    async api(method: string, ...args: unknown[]) {
      if (!isOnline) return { ok: false, error: "Offline." }
      if (method === "listRoutines") return { ok: true, data: { routines: [existing] } }
      sent.push([method, args.at(-1)])
      return { ok: true, data: existing }
    },
  })
  const root = createRoot(document.createElement("div"))
  await act(async () => root.render(<Panel />))
  expect(panel.error).toBe("Offline.")
  await act(() => panel.save())
  expect(panel.error).toBe("Offline.")

  isOnline = true
  await act(() => panel.save())
  // Nobody has touched the form, so the schedule stays what it was.
  expect(sent).toMatchObject([["updateRoutine", { schedule_type: "monthly", day_of_month: 12, enabled: true }]])

  // The server has moved on to the next time.
  const listed = {
    routineId: "auto",
    label: "Monthly",
    nextRunAt: "2090-02-12T08:00:00Z",
    running: true,
    paused: false,
  }
  await act(async () => useAppStore.setState({ workflowSchedules: { wf_1: listed } }))
  expect(panel.automation?.next_run_at).toBe(listed.nextRunAt)

  // What is said to run is what the server has, whatever the form shows.
  await act(async () => panel.patch({ dayOfMonth: 3 }))
  expect([panel.form.dayOfMonth, panel.schedule.dayOfMonth, panel.isHeldBack]).toEqual([3, 12, true])
  await act(async () => root.unmount())
})
