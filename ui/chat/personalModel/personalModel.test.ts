import { assert, test } from "vitest"
import type { ImprovementJob, PersonalModelRecord } from "../../../common/records/personalModel.ts"
import {
  elapsedText,
  improvementText,
  nextImprovementText,
  personalModelLearningSummary,
  reportText,
} from "./personalModelTexts.ts"

const record = { improving_now: false, ready: true, items_new: 0, items_trained: 1 } as PersonalModelRecord

const summaries: readonly [Partial<PersonalModelRecord>, string][] = [
  [{ improving_now: true }, "Improving right now…"],
  [{ ready: false }, "Brand new — share something to teach it."],
  [{ ready: false, items_new: 2 }, "Has 2 things to learn from at its next improvement."],
  [{}, "Has learned from 1 thing you shared."],
  [{ items_trained: 3, items_new: 2 }, "Has learned from 3 things you shared — 2 more waiting."],
]
for (const [fields, summary] of summaries) {
  test(summary, () => assert.equal(personalModelLearningSummary({ ...record, ...fields }), summary))
}

const now = Date.parse("2026-03-02T12:00")
const ago = (minutes: number) => new Date(now - minutes * 60_000).toISOString()
const job = { id: "1", status: "running", stage: "", pct: 0, created_at: ago(60) } as ImprovementJob

const news: readonly [name: string, Partial<ImprovementJob>, wasWatched: boolean, title: string | undefined][] = [
  ["a stage nobody knows shows as waking", { stage: "dreaming" }, false, "Loading your model…"],
  ["an old success is no news", { status: "succeeded", finished_at: ago(60) }, false, undefined],
  ["but what was watched is", { status: "succeeded", result: { version: 4 } }, true, "Done — now generation 4"],
  ["a failure is told for longer", { status: "failed", finished_at: ago(10) }, false, "It couldn't finish this time"],
  ["than a stop", { status: "canceled", finished_at: ago(10) }, false, undefined],
]
for (const [name, fields, wasWatched, title] of news) {
  test(name, () => assert.equal(improvementText({ ...job, ...fields }, wasWatched, now)?.title, title))
}

test("times and reports read as sentences", () => {
  assert.equal(elapsedText({ ...job, started_at: ago(59 / 60) }, now), "59s")
  assert.equal(elapsedText({ ...job, started_at: ago(125 / 60) }, now), "2m 05s")
  assert.match(nextImprovementText("2026-03-02T23:05", now), /^today at 11:05/)
  assert.match(nextImprovementText("2026-03-03T02:00", now), /^tonight at /)
  assert.equal(nextImprovementText("?", now), "soon")
  assert.equal(
    reportText({ job_id: "1", items: [{}], gain_nats: 0.42, version: 3 }),
    "It absorbed 1 thing you shared and got +0.42 better on your material — now generation 3.",
  )
})
