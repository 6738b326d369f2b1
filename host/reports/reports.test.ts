import { readFileSync, writeFileSync } from "node:fs"
import { assert, test, vi } from "vitest"
import type { BugReport } from "../../common/records/reports.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import type { CrashClient, UpdateClient, UpdateEvent } from "../shell/shell.ts"
import { submitReport } from "./diagnostics.ts"
import { register } from "./index.ts"

const report: BugReport = {
  description: "d".repeat(5_000),
  chatId: "c1",
  accountEmail: "ada@example.org",
  includeConversation: true,
  conversation: "You: hello",
}

test("without a crash service a report is a file in the user-data folder", async () => {
  using fake = createFakeHost()
  const answer = await submitReport(fake.host, { ...report, conversation: "" }, false)
  assert.isTrue(answer.ok && answer.via === "file")
  const stored = JSON.parse(readFileSync((answer as { path: string }).path, "utf8"))
  assert.lengthOf(stored.description, 4_000)
  assert.deepInclude(stored, { expected: "", chatId: "c1", model: null, includedConversation: false })
  assert.notProperty(stored, "conversation")
})

test("a file that cannot be written is answered with the reason", async () => {
  using fake = createFakeHost()
  writeFileSync(fake.userData, "in the way")
  const answer = await submitReport(fake.host, report, false)
  assert.match((answer as { error: string }).error, /ENOTDIR|EEXIST/)
})

test("with a crash service the report goes there, the conversation as a file", async () => {
  const sent: Parameters<CrashClient["send"]>[0][] = []
  const crash: CrashClient = { start: () => true, send: (message) => void sent.push(message), fromPage() {} }
  using fake = createFakeHost({ crash })
  assert.deepEqual(await submitReport(fake.host, report, true), { ok: true, via: "sentry" })
  assert.equal(sent[0]!.message, `Bug report: ${"d".repeat(100)}`)
  assert.deepEqual(sent[0]!.user, { email: "ada@example.org" })
  assert.deepEqual(sent[0]!.attachment, { filename: "conversation-c1.txt", data: "You: hello", type: "text/plain" })
  await submitReport(fake.host, { description: "", includeConversation: false }, true)
  assert.deepInclude(sent[1]!, { message: "Bug report: (no description)", attachment: undefined })
})

test("an application that is not installed does not update itself", async () => {
  using fake = createFakeHost()
  register(fake.host)
  assert.deepEqual(await fake.request("updater.getState"), { state: "dev", current: "1.2.3" })
  assert.deepEqual(await fake.request("updater.check"), { state: "dev" })
  assert.isFalse(await fake.request("updater.restart"))
})

test("the page hears of each step of an update, and one check runs at a time", async () => {
  let tell: (event: UpdateEvent) => void = () => {}
  const updates: UpdateClient = {
    check: vi.fn(() => new Promise<void>(() => {})),
    quitAndInstall() {},
    on(fn) {
      tell = fn
      return () => {}
    },
  }
  using fake = createFakeHost({ updates })
  Object.assign(fake.host.shell.life, { packaged: true })
  register(fake.host)
  assert.deepEqual(await fake.request("updater.check"), { state: "checking" })
  await fake.request("updater.check")
  assert.equal(vi.mocked(updates.check).mock.calls.length, 1)

  tell({ type: "progress" })
  tell({ type: "downloaded", version: "2.0.0" })
  const nothing = { percent: 0, bytesPerSecond: 0, transferred: 0, total: 0 }
  assert.deepEqual(fake.pushed, [
    ["updater.onState", { state: "downloading", ...nothing }],
    ["updater.onState", { state: "ready", version: "2.0.0" }],
  ])
  assert.deepInclude(await fake.request("updater.getState"), { state: "ready", version: "2.0.0", current: "1.2.3" })
  assert.isTrue(await fake.request("updater.restart"))
})
