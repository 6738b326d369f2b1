import { assert, test, vi } from "vitest"
import type { HostBridge } from "../../common/bridge.ts"
import type { JsonRecord } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { fakeModel } from "../../test/page/fakeModel.ts"
import { callServer } from "../account/callServer.ts"
import type { PageToolContext } from "../engine/tools/pageTool.ts"
import type { TaskDecision } from "../state/decisions.ts"
import { runWriteTask, type TaskRequest } from "./autopilotTools.ts"
import { browserTools, runBrowserTool, splitScreenshot } from "./browserTools.ts"
import { compactUiElements } from "./desktopReading.ts"
import { isAgentDesktopTarget } from "./desktopTarget.ts"
import { buildDesktopToolSchemas } from "./desktopToolSchemas.ts"
import { runDesktopTool } from "./desktopTools.ts"

vi.mock("../account/callServer.ts", { spy: true })

const said = ({ result = "" }: ToolResult) => JSON.parse(result)
const picture = "data:image/png;base64,AAAA"

test("a page's picture goes beside the answer, and failed steps are counted", async () => {
  const asked: unknown[] = []
  const late = { ok: false, skipped: true, error: "too many" }
  const browser = {
    open: async (...args: unknown[]) => {
      asked.push(args)
      return { ok: true, title: "Shop", screenshot: picture, marks: [] }
    },
    act: async () => ({ ok: true, results: [{ ok: true }, { ok: false }, late], screenshot: "file:///x" }),
  } as unknown as HostBridge["browser"]
  const opened = await runBrowserTool("browser_open", { url: " https://a.test ", marks: true }, "", browser)
  assert.deepEqual([opened.images, said(opened).title, "screenshot" in said(opened)], [[picture], "Shop", false])
  assert.match(said(opened).note, /^The screenshot follows .* The controls are numbered/)
  assert.deepInclude((asked[0] as unknown[])[1], { url: "https://a.test", marks: true })
  assert.equal((asked[0] as unknown[])[0], "default")
  const acted = await runBrowserTool("browser_act", { actions: [{}, {}, {}] }, "chat", browser)
  assert.isUndefined(acted.images)
  assert.match(said(acted).note, /^Not everything has been done: the last 1 of 3 .* 1 of 3 actions did not succeed/)
  assert.include((await runBrowserTool("browser_open", {}, "chat", browser)).result, "requires a `url`")
  assert.include(
    (await runBrowserTool("browser_open", {}, "chat", undefined)).result,
    "only available in the desktop app",
  )
})

test("a script gets more of a page's text than a model would read", async () => {
  const read = async (_page: string, options: JsonRecord) => ({ ok: true, ...options })
  fakeModel([], { browser: { open: read, act: read, read } as unknown as HostBridge["browser"] })
  const asked = async (forScript: boolean) => {
    const answer = await browserTools.run("browser_read", {}, { chatId: "chat", forScript } as PageToolContext)
    return said(answer!).max_chars
  }
  assert.deepEqual([await asked(false), await asked(true)], [undefined, 200_000])
})

const outcomes: readonly [name: string, answer: JsonRecord, notes: readonly string[]][] = [
  [
    "a stop by the user counts before all else",
    {
      results: [
        { ok: false, halted: true, refused: true },
        { ok: false, error: "needs allow_mouse" },
      ],
      foregroundUsed: true,
    },
    ["ask them", "The mouse and keyboard were used"],
  ],
  [
    "whoever just types on refuses nothing",
    { results: [{ ok: false, halted: true }], foregroundUsed: true },
    ["The user went on typing", "go on with the steps that are left"],
  ],
  [
    "the mouse has to be asked for",
    { results: [{ ok: false, error: "needs allow_mouse" }], screenshot_error: "dark" },
    ["A step needs the real mouse", "Everything ran in the background", "(dark); take one."],
  ],
  [
    "a machine of its own",
    { results: [{ ok: true }], on: "agent", screenshot: picture },
    ["This ran on the agent's own desktop", "The screenshot after the batch"],
  ],
]
test.each(outcomes)("the desktop says what happened: %s", async (_, answer, notes) => {
  const desktop = { screenshot() {}, act: async () => ({ ok: true, ...answer }) } as unknown as HostBridge["desktop"]
  const { note } = said(await runDesktopTool("desktop_act", { actions: [{}] }, desktop))
  for (const text of notes) assert.include(note, text)
  assert.equal(note.match(/\. [A-Z]/g)?.length ?? 0, note.split(/\. (?=[A-Z])/).length - 1)
})

test("a model that cannot hear gets the words of what was playing", async () => {
  const listen = async () => ({ ok: true, seconds: 2, peak: 0.5, data: "UklGRg==", format: "wav" })
  const desktop = { screenshot() {}, act() {}, listen } as unknown as HostBridge["desktop"]
  vi.mocked(callServer).mockResolvedValueOnce({ text: " Good morning. " })
  const answer = await runDesktopTool("desktop_listen", {}, desktop, { hearing: false })
  assert.deepInclude(said(answer), { seconds: 2, transcript: "Good morning." })
  assert.deepInclude(vi.mocked(callServer).mock.lastCall?.[1] as unknown as object, {
    audio: "UklGRg==",
    format: "wav",
  })
})

test("machines are counted, and one that still signs in is not lost", async () => {
  const desktop = (status: JsonRecord) =>
    ({
      screenshot() {},
      act() {},
      vms: { list: async () => status, create: async () => status },
    }) as unknown as HostBridge["desktop"]
  const vms = ["ready", "error", "settling"].map((state) => ({ id: state, name: state, state }))
  const listed = await runDesktopTool(
    "agent_desktops",
    {},
    desktop({ ok: true, installed: true, baseReady: true, capacity: 3, vms }),
  )
  assert.include(said(listed), {
    room_for_more: 1,
    note: "3 running, room for 1 more. Pass an id as `where` to work on one.",
  })
  const settling = { ok: false, state: "settling", id: "vm1", waiting_for: ["sign-in"] }
  const created = await runDesktopTool("agent_desktops", { action: "create" }, desktop(settling))
  assert.deepInclude(said(created), { ok: false, id: "vm1", waiting_for: ["sign-in"] })
})

test.each([
  ["a program without accessibility", "Ledger", "n/a", [], "only the mouse by screen coordinates and the keyboard"],
  ["Firefox", "News — Mozilla Firefox", "off", [], "GNOME_ACCESSIBILITY=1"],
  ["Chromium on such a desktop", "News - Chromium", "off", [], "both ACCESSIBILITY_ENABLED=1"],
  ["Chromium", "News - Chromium", "off", [{ n: 0, name: "Reload" }], "only its toolbar and tabs are: Chrome keeps"],
])("what %s hides is said with the way round it", async (_, window, webTree, elements, expected) => {
  const desktop = { screenshot() {}, act() {}, elements: async () => ({ ok: true, window, webTree, elements }) }
  const answer = await runDesktopTool("desktop_read", {}, desktop as unknown as HostBridge["desktop"])
  assert.include(said(answer).note, expected)
})

test("a part of a window's controls is not taken for all of them", async () => {
  const elements = async () => ({ ok: true, window: "Ledger", elements: [{ n: 0, name: "Row 1" }], isCut: true })
  const desktop = { screenshot() {}, act() {}, elements } as unknown as HostBridge["desktop"]
  assert.include(said(await runDesktopTool("desktop_read", {}, desktop)).note, "may have more controls than these")
})

test("the offered tools say which sign-ins there are and what a machine still needs", () => {
  const texts = (...args: Parameters<typeof buildDesktopToolSchemas>) =>
    buildDesktopToolSchemas(...args)
      .map((schema) => schema.function.description)
      .join("\n")
  assert.include(texts(["bank"]), "saved passwords you can use without seeing them — bank.")
  assert.include(texts([], { ready: false, next: "image" }), "STATUS: NOT SET UP — there is no Windows image")
  assert.include(texts([], { ready: true, capacity: 0, running: 2 }), "2 running, room for 0 more right now.")
  assert.notInclude(texts(), "STATUS")
})

const decisions: readonly [name: string, decision: TaskDecision, expected: JsonRecord | string, calls: string][] = [
  ["declined", { approved: false }, { ok: false, declined: true }, "add remove"],
  [
    "stopped",
    { approved: false, stopped: true },
    "(the user stopped the turn before deciding on the task)",
    "add remove",
  ],
  ["approved", { approved: true }, { ok: true, approved: true, name: "Files" }, "add approve runNow"],
]
test.each(decisions)("a task that is %s", async (_, decision, expected, calls) => {
  const made: string[] = []
  const member = (name: string, answer: JsonRecord) => async () => {
    made.push(name)
    return answer
  }
  const triggers = [
    { kind: "schedule", status: "armed" },
    { kind: "hotkey", status: "unavailable", reason: "taken" },
  ]
  const autopilot = {
    add: member("add", { ok: true, id: "t", task: { name: "Files" }, sheet: "Reads" }),
    approve: member("approve", { ok: true, status: { name: "Files", triggers } }),
    runNow: member("runNow", { ok: false, error: "busy" }),
    remove: member("remove", { ok: true }),
  } as unknown as HostBridge["autopilot"]
  const ask = async ({ sheet }: TaskRequest) => {
    assert.equal(sheet, "It runs at once when you allow it.\n\nReads")
    return decision
  }
  const answer = await runWriteTask({ source: "export default {}", run_now: true }, autopilot, ask)
  assert.equal(made.join(" "), calls)
  if (typeof expected === "string") assert.equal(answer.result, expected)
  else assert.deepInclude(said(answer), expected)
  if (!decision.approved) return
  assert.include(said(answer).note, "Note: the hotkey trigger is unavailable (taken) — tell the user.")
  assert.match(said(answer).note, /The first run could not start: busy\.$/)
})

test("pictures travel apart from the text, and controls say no more than they have", () => {
  assert.deepEqual(splitScreenshot({ ok: true, screenshot: "data:image/png;x" }), {
    images: ["data:image/png;x"],
    body: { ok: true },
  })
  assert.deepEqual(splitScreenshot({ screenshot: "none" }), { images: [], body: {} })
  assert.deepEqual(
    compactUiElements([
      { n: 1, type: "Edit", name: "Mail", id: "", enabled: false, x: 1, y: 2, patterns: ["toggle", "value"] },
    ]),
    [{ n: 1, type: "Edit", name: "Mail", disabled: true, at: [1, 2], background: ["click", "type"] }],
  )
  assert.deepEqual([{}, { where: " screen " }, { where: "vm1" }].map(isAgentDesktopTarget), [false, false, true])
})
