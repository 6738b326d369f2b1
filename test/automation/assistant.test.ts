import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { PDFDocument } from "@cantoo/pdf-lib"
import { Document, Packer, Paragraph } from "docx"
import { afterAll, assert, beforeAll, expect, test } from "vitest"
import type { StoredCloudRoutine } from "../../common/records/automation.ts"
import { ASSISTANT_CHAT_ID } from "../../common/records/workspace.ts"
import { type App, settled, startApp, store } from "../app.ts"

let app: App

beforeAll(async () => {
  app = await startApp()
  await app.signUp()
  await app.page(`${store}.createProject("Home", ${JSON.stringify(app.work)})`)
  await app.page(`${store}.toggleAssistant(true)`)
})
afterAll(() => app.close())

/** Lets the Assistant's model call a tool, and answers what the model reads of it. */
async function callForText(name: string, args: object = {}): Promise<string> {
  await app.setModelScript([
    { when: { user: "Use the tool" }, steps: [{ call: name, args }] },
    { when: {}, repeat: true, steps: [{ text: "Fine." }] },
  ])
  await app.page(`${store}.sendMessage("Use the tool", "${ASSISTANT_CHAT_ID}")`)
  await app.waitUntil(settled)
  const results = (await app.modelRequests())
    .map(({ body }) => (body.messages as { role: string; content: string | { text: string }[] }[]).at(-1)!)
    .filter(({ role }) => role === "tool")
  const { content } = results.at(-1)!
  return typeof content === "string" ? content : content.map(({ text }) => text).join("")
}

const call = async (name: string, args?: object) => JSON.parse(await callForText(name, args))

test("the Assistant opens, arranges, reads and files chats", async () => {
  const { spawned } = await call("spawn_chats", { specs: [{ title: "Banks", prompt: "Count the coins" }] })
  const { id } = spawned[0]
  const calls = [
    ["read_chat", { chat: "Banks" }, { transcript: "User: Count the coins\n\nAssistant: Fine." }],
    ["read_targets", { targets: [id] }, { reads: [{ scope: "last_assistant_message", text: "Fine." }] }],
    ["send_to_targets", { targets: [id], text: " " }, { delivered: 0 }],
    ["set_chat_config", { chat: "Banks", model: "Claude Haiku 4.5" }, { changed: ["model → claude-haiku-4-5"] }],
    ["manage_projects", { action: "create", name: "Ledger" }, { name: "Ledger" }],
    ["manage_groups", { action: "create", project: "Ledger", name: "May", color: "rose" }, { project: "Ledger" }],
    ["move_chats", { chats: ["Banks"], group: "May" }, { moved: 1 }],
    ["read_events", { limit: 2 }, { events: [{ kind: "prompt_sent" }, { kind: "chat_moved" }] }],
    ["list_models", { query: "haiku", max_results: 1 }, { models: [{ id: "claude-haiku-4-5" }] }],
    ["arrange_workspace", { multi_view: false, fullscreen: id }, { multi_view: true, fullscreen: id }],
    ["close_targets", { targets: [id] }, { closed: [{ id }] }],
    ["navigate", { tab: "library" }, { navigated: "library" }],
    ["focus_target", { id }, { focused: true }],
    ["search_conversations", { query: "coins" }, { hits: [{ chat: "Banks", where: "user" }] }],
  ] as const
  for (const [name, args, answer] of calls) expect(await call(name, args), name).toMatchObject(answer)
  await app.waitFor("Open “Banks”")

  const { projects } = await call("workspace_map")
  expect(projects.find(({ name }: { name: string }) => name === "Ledger").chats).toContainEqual(
    expect.objectContaining({
      title: "Banks",
      model: "claude-haiku-4-5",
      group: expect.objectContaining({ name: "May" }),
    }),
  )
  await app.waitFor("Workspace map")
})

test.each([
  ["", "null", ["Left", "Right"]],
  [", also when the user has switched the grid on", `${store}.toggleMultiView()`, ["Right", "Left"]],
])("terminals that it has opened one after the other are shown side by side%s", async (_name, meanwhile, shown) => {
  await call("arrange_workspace", { multi_view: false })
  await app.click(".assistant-dock textarea")
  const first = await call("spawn_terminals", { specs: [{ label: "Left" }] })
  const second = await call("spawn_terminals", { specs: [{ label: "Right" }] })
  await app.page(meanwhile)
  assert.equal((await call("arrange_workspace", { multi_view: true })).open_panels, 3)
  const ids = [first, second].map(({ spawned }) => spawned[0].id)
  assert.deepEqual(await app.page(`${store}.ui.tiles.slice(1).map(({ id }) => ${store}.terminals[id].label)`), shown)
  await call("close_targets", { targets: ids })
  assert.equal((await call("arrange_workspace", { multi_view: false })).open_panels, 0)
  await app.page(`${JSON.stringify(ids)}.forEach(${store}.closeTerminal)`)
})

test.each(["main", "aside"])("what the user writes in the %s stays there when it opens a terminal", async (place) => {
  const box = `document.querySelector("${place} .pane textarea.draft")`
  await app.click("Sessions")
  await app.waitUntil(`${box} !== null`)
  await app.page(`${box}.focus()`)
  await app.type("Half a ")
  const { spawned } = await call("spawn_terminals", { specs: [{ label: "Build" }] })
  // The first one fetches its program.
  await app.waitUntil(`pmr.terminal.readBuffer("${spawned[0].id}").then(Boolean)`)
  await app.type("sentence")
  assert.equal(await app.page(`${box}.value`), "Half a sentence")
  await app.page(`${store}.closeTerminal("${spawned[0].id}")`)
  await app.press("Control+a")
  await app.press("Backspace")
})

test("what the user writes in a chat stays there when it opens another one", async () => {
  await app.page(`${store}.setMultiView?.(false)`)
  const id = await app.page<string>(`${store}.createChat()`)
  await app.click(".pane textarea")
  await app.type("Dear Sir")
  await call("spawn_chats", { specs: [{ title: "Fence" }] })
  await app.type(" or Madam")
  assert.equal(await app.page(`document.querySelector(".pane textarea").value`), "Dear Sir or Madam")
  assert.equal(await app.page(`${store}.activeChatId`), id)
})

test("it is told what the user sees beside it, and brings a chat there from any tab", async () => {
  const seen = async () => {
    await call("list_targets")
    const [asked] = (await app.modelRequests()).map(({ body }) => JSON.stringify(body.messages)).slice(-1)
    const told = /Beside you the user sees ([^.]*)\./.exec(asked!.slice(asked!.lastIndexOf("<in_front>")))?.[1]
    return told?.replaceAll(/ \(id [\w-]+\)/g, "")
  }
  const id = await app.page<string>(`${store}.createChat()`)
  await app.page(`${store}.renameChat("${id}", "Boiler")`)
  await app.page(`${store}.selectChat("${id}")`)
  assert.equal(await seen(), String.raw`the tab \"sessions\", and there the chat \"Boiler\"`)
  const text = "```pmr-react\n// title: Prices\nexport default () => <p>12</p>\n```"
  await app.setModelScript([{ when: {}, repeat: true, steps: [{ text }] }])
  await app.page(`${store}.sendMessage("Draw it", "${id}")`)
  await app.waitFor("Close the panel")
  await app.waitUntil(settled)
  assert.equal(await seen(), String.raw`the tab \"sessions\", and there the chat \"Boiler\", the page \"Prices\"`)
  await app.page(`pmr.library.save({ title: "Report", kind: "markdown", content: "Up" }).then(${store}.loadLibrary)`)
  await app.page(`${store}.openLibraryDoc(${store}.library.find(({ title }) => title === "Report").id)`)
  await app.waitFor("Back to Library (Esc)")
  assert.equal(await seen(), String.raw`the tab \"library\", and there the Library document \"Report\"`)
  await app.click(".assistant-dock textarea")
  assert.match((await call("manage_chats", { action: "open", chats: ["Boiler"] })).note, /^Opened 1 chat/)
  assert.equal(await app.page(`${store}.nav`), "sessions")
  await app.page(`${store}.deleteLibraryDoc(${store}.library[0].id)`)
})

test("a folder is stored by its whole path, and one that is not there is refused", async () => {
  mkdirSync(join(app.home, "Papers"))
  const create = (folder: string) => call("manage_projects", { action: "create", name: `In ${folder}`, folder })
  const agreed = app
    .waitUntil(`${store}.ui.pendingConfirm`)
    .then(() => app.page(`${store}.resolveBroadcast(${store}.ui.pendingConfirm.token, true)`))
  assert.equal((await create("~/Papers")).folder, join(app.home, "Papers"))
  await agreed
  for (const folder of ["~/Letters", "Papers"]) assert.include((await create(folder)).error, `no folder "${folder}"`)
  const specs = [{ cwd: "~/Letters", command: "pwd" }]
  assert.include((await call("spawn_terminals", { specs })).error, "no folder")
})

test("it types into a terminal and reads it, and is told when that has ended", async () => {
  const { spawned } = await call("spawn_terminals", {
    specs: [{ label: "Sums", command: "echo $((6*7))$(printf %0200d)" }],
  })
  const targets = [spawned[0].id]
  await app.waitUntil(`pmr.terminal.readBuffer("${targets[0]}").then((text) => text.includes("42"))`)
  assert.include((await call("read_targets", { targets, summarize: false })).reads[0].text, `42${"0".repeat(200)}`)
  assert.equal((await call("send_to_targets", { targets, text: "exit" })).delivered, 1)
  await app.waitUntil(`!${store}.terminals["${targets[0]}"].isAlive`)
  assert.include((await call("list_targets")).targets[0], { label: "Sums", status: "exited" })
  expect(await call("send_to_targets", { targets, text: "ls" })).toMatchObject({ sent: [{ skipped: "exited" }] })
})

test("with a folder or without, it reads the Library: a PDF, a Word file and a long text", async () => {
  const pdf = await PDFDocument.create()
  pdf.addPage().drawText("Rent is due")
  const word = new Document({ sections: [{ children: [new Paragraph("Keys are due")] }] })
  const files = [join(app.work, "Lease.pdf"), join(app.work, "Letter.docx")] as const
  writeFileSync(files[0], await pdf.save())
  writeFileSync(files[1], await Packer.toBuffer(word))
  await app.choose({ files })
  await app.bridge("library.import")
  await app.bridge("library.save", { title: "Long", kind: "markdown" }, "word ".repeat(12_000))
  const drawn = "<h1>Sales</h1><script>document.body.append('May: 12')</script>"
  await app.bridge("library.save", { title: "Sales", kind: "html" }, drawn)
  await app.page(`${store}.loadLibrary()`)

  const { file: path } = await call("read_library", { doc: "Lease" })
  assert.include(await callForText("read_pdf", { path }), "Rent is due")
  const letter = await call("read_library", { doc: "Letter" })
  assert.include(await callForText("convert_document", { path: letter.file }), "Keys are due")
  assert.include(await callForText("read_pdf", { path: files[0] }), "No working folder")
  await app.page(`${store}.setChatFolder("${ASSISTANT_CHAT_ID}", ${JSON.stringify(app.work)})`)
  assert.include(await callForText("read_docx", { path: letter.file }), "Keys are due")
  assert.lengthOf((await call("read_library", { doc: "Long", full: true })).content, 60_000)
  expect(await call("read_library", { doc: "Sales" })).toMatchObject({
    content: "Sales",
    note: expect.stringContaining("What its scripts draw"),
  })
  assert.equal((await call("read_library")).count, 4)
  await app.waitFor("Open “Lease.pdf” in the Library")
  assert.include(await call("manage_library", { action: "open", docs: ["Long"] }), { opened: "Long" })
})

test("it runs a routine, reads its log, and deletes it when the user allows that by its name", async () => {
  const { id } = await call("write_routine", { name: "Post", prompt: "Sort it", schedule: { repeat: "daily" } })
  assert.include(await call("run_routine", { routine_id: id }), { started: id })
  await app.waitUntil(`pmr.routines.runs("${id}").then(([run]) => run.endedAt)`)
  const { runs } = await call("read_routine_runs", { routine_id: id })
  expect(runs).toMatchObject([{ status: "succeeded", started: expect.stringMatching(/:\d\d[+-]\d\d:\d\d$/) }])
  assert.match(JSON.stringify((await app.modelRequests()).at(-1)), /<sent_at>[\d-]+T[\d:]+[+-]\d\d:\d\d<\/sent_at>/)
  const deleted = call("delete_routine", { routine_id: id })
  await app.waitFor("Post")
  await app.click("Allow")
  assert.include(await deleted, { deleted: id })
})

test("it builds a workflow, which the user schedules on its card", async () => {
  const { id } = await call("create_workflow", { name: "Digest", steps: [{ instructions: "Read" }] })
  await app.waitFor("Workflow created — Digest")
  expect(await call("list_workflows")).toMatchObject({ workflows: [{ id, steps: [{ title: "Step 1" }] }] })
  await call("schedule_workflow", { workflow_id: id })
  await app.click("On an app event")
  await app.waitFor("This server has no connected apps")
  await app.click("On a schedule")
  await app.waitFor("schedules run only while Pelmora is open")
  await app.click("Weekly")
  for (const day of ["Mon", "Tue", "Wed", "Thu", "Fri", "Sun"]) await app.click(day)
  await app.click("Create automation")
  await app.waitFor("Scheduled · Digest")
  const { data } = await app.bridge<{ data: { routines: StoredCloudRoutine[] } }>("api", "listRoutines")
  expect(data.routines).toMatchObject([{ enabled: true, schedule_type: "weekly", weekdays: [6], at_hour: 9 }])
  assert.include(JSON.stringify((await app.modelRequests()).at(-1)), "run only while Pelmora is open")

  // Scheduled once more, it runs as it is by then.
  const step = { id: "s", type: "llm", title: "Read", instructions: "Read twice" }
  await app.page(`${store}.saveWorkflow(${JSON.stringify({ id, name: "Digest", steps: [step] })})`)
  await call("schedule_workflow", { workflow_id: id })
  await app.click("Create automation")
  await expect
    .poll(async () => JSON.stringify(await app.bridge("api", "listRoutines")), { timeout: 10_000 })
    .toContain("Read twice")
})
