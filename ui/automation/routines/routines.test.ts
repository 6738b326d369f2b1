import { assert, expect, test, vi } from "vitest"
import type { Routine } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"
import { waitForChatIdle } from "./replies.ts"
import { limitReached, refusalOf, rollThreshold } from "./routineLimits.ts"
import { buildRoutinePrompt, fillRoutineTemplate } from "./routinePrompt.ts"

const routine = { id: "r", name: "R", prompt: "Go" } as Routine

const limits = [
  ["the fifth of five runs", { maxRuns: 5, runCount: 5 }, 0, undefined, "limit of 5 runs"],
  ["the sixth of five runs", { maxRuns: 5, runCount: 6 }, 0, "Finished", "limit of 5 runs"],
  ["money spent", { maxUsdTotal: 2.5 }, 2.5, "Raise the limit", "$2.5 spending limit"],
  ["money left", { maxUsdTotal: 2.5 }, 2.4, undefined, undefined],
  ["approvals that nobody can give", {}, 0, "needs approvals", undefined, "review"],
] as const

for (const [name, fields, costUsd, refused, ended, mode = "auto"] of limits) {
  test(`limits: ${name}`, () => {
    const tried = { ...routine, ...fields }
    const refusal = refusalOf(tried, costUsd, mode)?.disableReason
    assert.include(refusal ?? "none", refused ?? "none")
    assert.include(limitReached(tried, costUsd) ?? "none", ended ?? "none")
  })
}

test("conversations are replaced when they are as full as the user said", () => {
  const thresholds = [
    [{ kind: "fresh" }, undefined],
    [{ kind: "rolling" }, 0.7],
    [{ kind: "rolling", rollAtContextPct: 99 }, 0.95],
    [{ kind: "chat", chatId: "c" }, undefined],
    [{ kind: "chat", chatId: "c", rollAtContextPct: 1 }, 0.05],
  ] as const
  for (const [target, expected] of thresholds) assert.equal(rollThreshold(target), expected)
})

test("what stands in the notes is told, not filled in again", () => {
  const facts = { run: 3, iteration: 2, last: "{{run}} $&", state: "notes\n" }
  assert.equal(
    fillRoutineTemplate("{{ RUN }} {{last}} {{other}} {{constructor}}", facts),
    "3 {{run}} $& {{other}} {{constructor}}",
  )
  const written = buildRoutinePrompt(
    { prompt: "Later", firstPrompt: "First", stateFile: "a.md" },
    { ...facts, isFirstInChat: true },
  )
  assert.match(written, /^## Your notes so far — `a\.md`\nnotes\n\nBefore you finish[\s\S]+\n\n---\n\nFirst$/)
  assert.match(buildRoutinePrompt({ prompt: "Later", firstPrompt: " " }, { ...facts, isFirstInChat: true }), /Later$/)
})

test("of long notes the newest are shown, and the run is told not to replace what it does not see", () => {
  const days = Array.from({ length: 2_000 }, (_, index) => `Day ${index + 1}`).join("\n")
  const facts = { run: 3, iteration: 2, last: "", isFirstInChat: false }
  const written = buildRoutinePrompt({ prompt: "Go", stateFile: "a.md" }, { ...facts, state: days })
  assert.match(written, /Day 1\n[\s\S]+left out here[\s\S]+Day 2000\n\nBefore you finish.+edit_file/)
  const unread = buildRoutinePrompt({ prompt: "Go", stateFile: "a.md" }, { ...facts, state: "", notesProblem: "Busy." })
  assert.match(unread, /could not be read: Busy\.[\s\S]+Do not write `a\.md`/)
  assert.notInclude(unread, "Before you finish")
})

test("a run may go on for an hour, and a night in which the computer sleeps counts for nothing", async () => {
  vi.useFakeTimers()
  useAppStore.setState({ streaming: { chat: true } })
  const settled = vi.fn()
  void waitForChatIdle("chat", 60 * 60_000, () => {}).then(settled)
  // After a sleep each timer that is due fires once.
  await vi.advanceTimersToNextTimerAsync()
  expect(settled).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  expect(settled).toHaveBeenCalledWith(false)
  vi.useRealTimers()
})
