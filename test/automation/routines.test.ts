import { readFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, assert, beforeAll, test } from "vitest"
import type { Routine, RoutineRun } from "../../common/records/automation.ts"
import type { ScriptTurn } from "../../server/scriptedModel.ts"
import { type App, startApp, store } from "../app.ts"

let app: App

beforeAll(async () => {
  app = await startApp()
  await app.signUp()
})
afterAll(() => app.close())

async function save(fields: Partial<Routine> = {}): Promise<string> {
  const routine = {
    id: "rt_notes",
    name: "Notes",
    enabled: true,
    prompt: "Go on with run {{run}}. You said: {{last}}",
    firstPrompt: "Begin.",
    folder: app.work,
    model: "claude-sonnet-5",
    schedule: { repeat: "daily", atHour: 9, atMinute: 0 },
    target: { kind: "rolling" },
    stateFile: "state.md",
    ...fields,
  }
  await app.bridge("routines.save", routine)
  return routine.id
}

/** Lets the routine run now and answers its record and the text that the model was sent. */
async function run(id: string, script: readonly ScriptTurn[]) {
  await app.setModelScript(script)
  const before = (await app.modelRequests()).length
  const fired = (await app.bridge("routines.fire", id)) as { runId: string }
  await app.waitUntil(`pmr.routines.list().then((all) => !all.find(({ id }) => id === "${id}").running)`)
  const routine = ((await app.bridge("routines.list")) as Routine[]).find((one) => one.id === id)!
  const [record] = (await app.bridge("routines.runs", id)) as RoutineRun[]
  assert.equal(record!.id, fired.runId)
  const [request] = (await app.modelRequests()).slice(before)
  const messages = (request?.body.messages ?? []) as { role: string; content: unknown }[]
  const sent = JSON.stringify(messages.findLast(({ role }) => role === "user")?.content ?? "")
  return { routine, record: record!, sent }
}

test("a routine keeps one chat and its notes going, out of the user's way", async () => {
  const id = await save()
  const open = await app.page(`${store}.createChat()`)
  const write = { call: "write_file", args: { path: "state.md", content: "half done" } }
  const first = await run(id, [{ steps: [write] }, { steps: [{ text: "Half done." }] }])
  assert.deepInclude(first.record, { status: "succeeded", output: "Half done.", trigger: "manual", iteration: 1 })
  assert.include(first.sent, "Begin.")
  assert.include(first.sent, "nobody is watching")
  assert.include(first.sent, "_(empty")
  assert.equal(readFileSync(join(app.work, "state.md"), "utf8"), "half done")
  assert.equal(await app.page(`${store}.activeChatId`), open)
  assert.equal(await app.page(`${store}.chats["${first.routine.liveChatId}"].title`), "Notes")

  const second = await run(id, [{ steps: [{ text: "Done." }] }, { when: { system: "YES" }, steps: [{ text: "Yes" }] }])
  assert.equal(second.record.chatId, first.record.chatId)
  assert.include(second.sent, "Go on with run 2. You said: Half done.")
  assert.include(second.sent, "half done")
  assert.equal(second.routine.iteration, 2)
})

test("a routine ends when its condition is met, and a failed model turn is a failed run", async () => {
  const id = await save({ id: "rt_until", stopWhen: "It is done", target: { kind: "fresh" } })
  const judge = (text: string): ScriptTurn => ({ when: { system: "stopping condition" }, steps: [{ text }] })
  const working = await run(id, [judge("NO"), { steps: [{ text: "Working." }] }])
  assert.isTrue(working.routine.enabled)
  const failed = await run(id, [{ repeat: true, steps: [{ refuse: 400, detail: "No such model." }] }])
  assert.deepInclude(failed.record, { status: "failed" })
  assert.include(failed.record.error, "No such model.")
  assert.equal(failed.routine.consecutiveFailures, 1)
  const done = await run(id, [judge(" yes."), { steps: [{ text: "It is done." }] }])
  assert.deepInclude(done.routine, { enabled: false, disabledReason: "Finished — its stopping condition was met." })
  assert.notEqual(done.record.chatId, working.record.chatId)
})

test("the page and a reload of it leave no routine hanging", async () => {
  const id = await save({ id: "rt_reload" })
  await app.setModelScript([{ steps: [{ waitMs: 60_000 }, { text: "Late." }] }])
  await app.bridge("routines.fire", id)
  await app.waitUntil(`Object.values(${store}.streaming).includes(true)`)
  await app.press("F5")
  await app.waitUntil(`pmr.routines.runs("${id}").then(([run]) => run.status === "failed")`)
  await app.waitUntil(`pmr.routines.list().then((all) => !all.some(({ running }) => running))`)
})
