import { assert, test } from "vitest"
import { buildBridge } from "./buildBridge.ts"

/** A transport that writes down what is sent and lets the test push. */
function recordingWire() {
  const sent: unknown[][] = []
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>()
  return {
    sent,
    push: (channel: string, ...values: unknown[]) => {
      for (const fn of [...(listeners.get(channel) ?? [])]) fn(...values)
    },
    channels: () => [...listeners].filter(([, fns]) => fns.size > 0).map(([channel]) => channel),
    async request(name: string, ...args: unknown[]) {
      sent.push([name, ...args])
      return "answer"
    },
    send: (name: string, ...args: unknown[]) => void sent.push([name, ...args]),
    listen(channel: string, fn: (...values: unknown[]) => void) {
      const entry = (...values: unknown[]) => fn(...values)
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(entry))
      return () => void listeners.get(channel)?.delete(entry)
    },
    fact: (name: string) => `fact ${name}`,
    pathForFile: () => null,
  }
}

test("arguments reach the host as its operations take them", async () => {
  const wire = recordingWire()
  const pmr = buildBridge(wire, [
    "api",
    "setCompanion",
    "terminal.create",
    "desktop.vms.setup",
    "autopilot.desktop.open",
    "invokeTool",
    "terminal.write",
  ])
  assert.equal(await pmr.api?.("me"), "answer" as never)
  await pmr.setCompanion?.("yes")
  await pmr.terminal?.create?.("t1")
  await pmr.desktop?.vms?.setup?.()
  await pmr.desktop?.agent?.start?.()
  await pmr.invokeTool?.("read_file", { path: "a" }, null)
  pmr.terminal?.write?.("t1", "ls\r")
  assert.deepEqual(wire.sent, [
    ["api", "me", []],
    ["setCompanion", true],
    ["terminal.create", { id: "t1" }],
    ["desktop.vms.setup", {}],
    ["autopilot.desktop.open"],
    ["invokeTool", { name: "read_file", args: { path: "a" }, root: null, meta: undefined }],
    ["terminal.write", "t1", "ls\r"],
  ])
})

test("what the host does not answer is absent", () => {
  const pmr = buildBridge(recordingWire(), ["library.list", "platform"])
  assert.deepEqual(Object.keys(pmr.library ?? {}), ["list"])
  assert.equal(pmr.platform, "fact platform")
  assert.isUndefined(pmr.api)
  assert.isUndefined(pmr.deck, "a group that could only be listened to")
  assert.isFunction(pmr.onLibraryChanged)
})

test("each subscription ends by its own function", () => {
  const wire = recordingWire()
  const pmr = buildBridge(wire, [])
  const heard: string[] = []
  const stopFirst = pmr.onLibraryChanged?.(() => heard.push("first"))
  pmr.onLibraryChanged?.(() => heard.push("second"))
  wire.push("onLibraryChanged")
  stopFirst?.()
  stopFirst?.()
  wire.push("onLibraryChanged")
  assert.deepEqual(heard, ["first", "second", "second"])
})

test("a stream delivers up to its ending event; once cancelled, only a model tells the end of it", () => {
  const wire = recordingWire()
  const pmr = buildBridge(wire, ["aiStream", "setup.stream"])
  const events: string[] = []
  pmr.aiStream?.({} as never, (event) => events.push(event.type))
  const cancel = pmr.setup?.stream?.("claude", "install", (event) => events.push(event.type))

  const [first, second] = wire.sent.map(([, start]) => (start as { requestId: string }).requestId) as [string, string]
  assert.match(first, /^ai_\d+_0$/)
  assert.match(second, /^setup_\d+_1$/)
  assert.deepEqual(wire.sent[1], ["setup.stream", { requestId: second, engine: "claude", action: "install" }])

  wire.push(first, { type: "text" })
  wire.push(first, { type: "done" })
  wire.push(first, { type: "text" })
  assert.deepEqual(events, ["text", "done"])

  cancel?.()
  wire.push(second, { type: "done" })
  assert.deepEqual(events, ["text", "done"])
  assert.deepEqual(wire.sent.at(-1), ["setup.stream.cancel", second])
  assert.deepEqual(wire.channels(), [])

  pmr.aiStream?.({} as never, (event) => events.push(event.type))()
  const [, third] = wire.sent.at(-1) as [string, string]
  wire.push(third, { type: "spent" })
  wire.push(third, { type: "error" })
  assert.deepEqual(events, ["text", "done", "spent", "error"])
  assert.deepEqual(wire.channels(), [])
})
