import { expect, test } from "vitest"
import type { CloudRoutine, StoredCloudRoutine, Workflow } from "../../../common/records/automation.ts"
import {
  type AutomationForm,
  applyAutomationToForm,
  buildAutomationPayload,
  emptyForm,
  previewNextCloudRun,
  runBlocker,
  saveBlocker,
  statusLine,
} from "./automationForm.ts"

const workflow: Workflow = {
  id: "wf_1",
  name: "Digest",
  steps: [{ id: "s", type: "llm", title: "Read", model: "claude-sonnet-5", instructions: "Read" }],
}
const context = {
  models: [{ id: "claude-sonnet-5", name: "Claude Sonnet 5", orSlug: "anthropic/claude-sonnet-5" }],
  orAll: [],
  timezone: "Europe/Berlin",
} as unknown as Parameters<typeof buildAutomationPayload>[3]

const bodyOf = (form: Partial<AutomationForm>): CloudRoutine =>
  buildAutomationPayload(workflow, { ...emptyForm, ...form }, true, context)
const stored = (body: Partial<CloudRoutine>) =>
  ({ ...bodyOf({}), id: "a", status: "active", next_run_at: null, ...body }) as StoredCloudRoutine

test("what the user sets comes back from the server as it was", () => {
  const gmail = { toolkit: "gmail", trigger_type: "new_mail", name: "New mail" }
  const forms: Partial<AutomationForm>[] = [
    { kind: "interval", every: 2, unit: "days", attachedApps: ["slack"], endAt: "2031-01-02T03:04" },
    { kind: "weekly", weekdays: [4, 1], time: "17:05", repeats: true, goal: "Done", maxRounds: 9 },
    { kind: "monthly", dayOfMonth: 28, hasLimit: true, limitUsd: 12 },
    { kind: "once", runAt: "2031-01-02T03:04" },
    { mode: "app", appTriggers: [gmail], attachedApps: ["gmail"] },
  ]
  for (const form of forms)
    expect(applyAutomationToForm(stored(bodyOf(form)), context.timezone)).toEqual({ ...emptyForm, ...form })
})

test("the server is told its own names of the models, and the limits in credits", () => {
  const body = bodyOf({ hasLimit: true, limitUsd: 3, every: 3, unit: "minutes", kind: "interval" })
  expect(body).toMatchObject({
    model: "anthropic/claude-sonnet-5",
    instruction: "Run the “Digest” workflow. [wf:wf_1]",
    max_cost_credits_per_run: 300,
    interval_minutes: 5,
  })
  expect(body.workflow_json).toContain('"model":"anthropic/claude-sonnet-5"')
  expect(
    applyAutomationToForm(stored({ loop_budget_credits: 250, max_cost_credits_per_run: null }), "UTC").limitUsd,
  ).toBe(3)
})

test("the apps whose events start a run may be used in it", () => {
  const mail = { toolkit: "gmail", trigger_type: "new_mail", name: null }
  const body = bodyOf({ mode: "app", appTriggers: [mail], attachedApps: ["slack"] })
  expect(body.attached_apps).toEqual(["slack", "gmail"])
  expect(body).not.toHaveProperty("schedule_type")
})

test("an automation that cannot run says why", () => {
  const now = Date.parse("2030-06-01T12:00:00Z")
  const reasons = (form: Partial<AutomationForm>, steps = workflow.steps) => [
    runBlocker({ ...emptyForm, ...form }, { ...workflow, steps }, now, "UTC"),
    saveBlocker({ ...emptyForm, ...form }, { ...workflow, steps }, now, "UTC"),
  ]
  expect(reasons({})).toEqual([null, null])
  expect(reasons({}, [])[0]).toBe("Add a step first")
  expect(reasons({ kind: "once" })[1]).toBe("Pick a date and time first")
  expect(reasons({ kind: "once", runAt: "2030-05-01T12:00" })[0]).toBe("Pick a time in the future")
  expect(reasons({ mode: "app" })).toEqual([null, "Pick at least one app trigger first."])
})

test("a workflow that was only run by hand was never on a schedule", () => {
  const byHand = stored({ trigger_kind: "manual", enabled: false })
  expect(statusLine(emptyForm, byHand, false, "UTC")).toBe("Off — runs only when you press Run now.")
  expect(statusLine(emptyForm, byHand, true, "UTC")).toBe("Will run daily at 9:00 AM after “Save automation”.")
  // A failed load says nothing about what runs.
  expect(statusLine(emptyForm, undefined, false, "UTC")).toMatch(/^Unknown/)
})

test("the next run is told by the clocks of the automation's time zone", () => {
  const now = Date.parse("2030-06-01T12:00:00Z")
  const next = previewNextCloudRun({ ...emptyForm, time: "09:00" }, now, "America/New_York")
  expect(new Date(next!).toISOString()).toBe("2030-06-01T13:00:00.000Z")

  const once: AutomationForm = { ...emptyForm, kind: "once", runAt: "2031-01-10T09:00" }
  const { run_at } = buildAutomationPayload(workflow, once, true, { ...context, timezone: "Asia/Tokyo" })
  expect(run_at).toBe("2031-01-10T00:00:00.000Z")
  const status = statusLine(once, { ...stored({}), next_run_at: run_at! }, true, "Asia/Tokyo")
  expect(status).toBe("Runs once on Jan 10, 2031, 9:00 AM · next Jan 10, 2031, 9:00 AM")
  // The run before it waits for the user.
  const held = statusLine(emptyForm, { ...stored({}), next_run_at: "2025-01-10T09:00:00Z" }, true, "UTC")
  expect(held).toBe("Runs daily at 9:00 AM · due since Jan 10, 2025, 9:00 AM")
})
