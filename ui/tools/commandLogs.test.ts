import { expect, test, vi } from "vitest"
import { commandLogsOf, noteCommandLog } from "./commandLogs.ts"

test("a chat may read the log of its own background command, also after a reload of the page", async () => {
  const note = (log: string, args: { background?: boolean }, chatId: string) =>
    noteCommandLog("run_shell", args, { ok: true, result: JSON.stringify({ ok: true, log }) }, chatId)
  note("/tmp/a.log", { background: true }, "a")
  note("/etc/passwd", {}, "a")
  note("/tmp/b.log", { background: true }, "b")
  expect(commandLogsOf("a")).toEqual(["/tmp/a.log"])
  vi.resetModules()
  expect((await import("./commandLogs.ts")).commandLogsOf("a")).toEqual(["/tmp/a.log"])
})
