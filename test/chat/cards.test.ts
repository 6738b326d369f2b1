import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, assert, beforeAll, test } from "vitest"
import { type App, startApp, store } from "../app.ts"
import { TestChat } from "../engine/chat.ts"

let app: App

beforeAll(async () => {
  app = await startApp()
  await app.signUp()
})
afterAll(() => app.close())

test("a sign-in is typed on its card, and the model hears only that it was saved", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ call: "request_sign_in", args: { service: "Shop", why: "To order." } }] },
    { steps: [{ text: "Ordered." }] },
  ])
  await chat.ask("Order")
  await app.click("Username")
  await app.type("ada")
  await app.click("Password")
  await app.type("hunter22\n")
  await app.waitFor("Saved. Pelmora will use it on Shop.")
  await app.waitFor("Ordered.")
  assert.notInclude(JSON.stringify([await chat.requests(), await chat.record()]), "hunter22")
})

test("Arabic words stand in their own order on a card, and no line tears a flag between them", async () => {
  const command = `cp "القديم" "الجديد"; rm -r ${"احذف الملف --one-file-system ./old-plans ".repeat(9)}`
  const chat = await TestChat.open(app, [{ steps: [{ call: "run_shell", args: { command } }] }, { steps: [] }])
  await chat.send("Tidy up")
  await app.waitFor(".card .asked")
  const drawn = (word: string) =>
    app.page<{ left: number; height: number }[]>(`(() => {
      const card = document.querySelector(".card .asked")
      const texts = document.createTreeWalker(card, NodeFilter.SHOW_TEXT)
      const letters = []
      while (texts.nextNode()) for (const at of texts.currentNode.data.split("").keys()) letters.push([texts.currentNode, at])
      return [...card.textContent.matchAll("${word}")].map(({ index, 0: { length } }) => {
        const range = new Range()
        range.setStart(...letters[index])
        range.setEnd(...letters[index + length - 1])
        return range.getBoundingClientRect().toJSON()
      })
    })()`)
  const [[first], [second]] = await Promise.all([drawn("احذف"), drawn("الملف")])
  assert.isBelow(second!.left, first!.left)
  const [[from], [to]] = await Promise.all([drawn("القديم"), drawn("الجديد")])
  assert.isBelow(from!.left, to!.left, "what is copied stands before its copy")
  const whole = [...(await drawn("--one-file-system")), ...(await drawn("./old-plans"))]
  assert.isNotEmpty(whole)
  for (const { height } of whole) assert.isBelow(height, 25, "on one line")
  await app.click("Deny")
  await chat.settled()
})

test("the card for machines ends the turn, and the model hears what became of it", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ call: "desktop_setup", args: { why: "To work beside you." } }] },
    { steps: [{ text: "Then here." }] },
  ])
  await chat.ask("Work")
  await app.waitFor("To work beside you.")
  // The buttons move down when the card has heard what this computer has.
  await app.waitFor(".card .checks")
  // "Continue" or "Not now", as this computer is equipped.
  await app.click(".card footer button:last-child")
  await app.waitFor("Then here.")
  assert.match((await chat.requests())[1]!.at(-1)!, /^user: .*carry on with/i)
})

test("a suggested task starts in a chat of its own", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ call: "suggest_task", args: { title: "Mend the fence", prompt: "Mend it well." } }] },
    { steps: [{ text: "Done." }] },
    { when: { user: "Mend it well." }, steps: [{ text: "Mended." }] },
  ])
  await chat.ask("Look around")
  await app.click("Start")
  await app.waitFor("Mended.")
  assert.equal(await app.page(`${store}.chats[${store}.activeChatId].title`), "Mend the fence")
})

test("a page is saved to the Library from its panel, and goes to the cloud with a note", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ text: "```html\n<!doctype html><html><body><h1>Prices</h1></body></html>\n```" }] },
    { steps: [{ call: "save_memory", args: { name: "Tea", content: "Ada likes tea." } }] },
    {
      steps: [
        { call: "upload_library_doc", args: { title: "artifact" } },
        { call: "upload_memory_note", args: { name: "Tea" } },
      ],
    },
    { steps: [{ text: "Up." }] },
  ])
  await chat.ask("Draw a page")
  await app.waitFor(".side-panel iframe")
  await app.click("Save to Library", { clicks: 2 })
  await app.waitUntil(`${store}.nav === "library"`)
  assert.lengthOf(await app.bridge<object[]>("library.list"), 1)
  await chat.ask("Upload")
  const [page, note] = (await chat.requests()).at(-1)!.slice(-2)
  assert.deepEqual([page, note], ['tool: {"ok":true,"uploaded":"Artifact"}', 'tool: {"ok":true,"uploaded":"Tea"}'])
  await chat.act("setNav", "sessions")
})

test("the model looks at the page that it has drawn", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ text: "```html\n<!doctype html><html><body><h1>Prices</h1></body></html>\n```" }] },
    { steps: [{ call: "view_artifact", args: { width: 400 } }] },
    { steps: [{ text: "It looks right." }] },
  ])
  await chat.ask("Draw a page")
  await chat.ask("Check it")
  const [result, picture] = (await chat.requests()).at(-1)!.slice(-2)
  assert.include(result, '"rendered":"400×')
  assert.match(picture!, /^user: Rendered screenshot.* <image_url>$/)
})

test("a plan is sent back from its card, and the next one approved", async () => {
  const plan = (title: string) => ({ steps: [{ call: "plan", args: { title, plan_markdown: "1. Tidy up" } }] })
  const chat = await TestChat.open(app, [plan("Slow"), plan("Quick"), { steps: [{ text: "Tidied." }] }])
  await app.click("Permissions")
  await app.click("Plan first")
  await chat.send("Tidy up")
  await app.click("What should change?")
  await app.type("Be quicker")
  await app.click("Request changes")
  await app.waitFor("Quick")
  await app.click("Approve")
  await app.waitFor("Tidied.")
  await chat.settled()
  const [, sentBack, approved] = await chat.requests()
  assert.include(sentBack!.at(-1), "Be quicker")
  assert.include(approved!.at(-1), "your file and shell tools are live again")
  await chat.ask("/usage")
  await app.waitFor("Prompt cache")
})

test("what is written while a plan waits is known before it is carried out, and a routine leaves the plan alone", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ call: "plan", args: { title: "Tidy", plan_markdown: "1. Old files\n2. Photos" } }] },
    { steps: [{ text: "Without the photos, then." }] },
  ])
  await chat.send("Tidy up")
  await app.waitFor("Approve")
  await chat.act("sendMessage", "Good morning", chat.id, { unattended: true })
  await app.waitFor("Take back")
  await app.click("Take back")
  await app.press("Control+a")
  await app.type("but leave out the photos\n")
  await app.waitFor("Without the photos, then.")
  const told = (await chat.requests()).at(-1)!
  assert.include(told[1], "2. Photos")
  assert.equal(told.at(-1), "user: but leave out the photos")
})

test("a turn sends its sections and its groups of tools in one order", async () => {
  const other = await TestChat.open(app, [])
  const chat = await TestChat.open(app, [{ steps: [{ text: "Fine." }] }], { deepDive: "low" })
  await chat.act("linkChats", chat.id, other.id)
  await chat.ask("Go")
  const { messages, tools } = (await app.modelRequests()).at(-1)!.body
  const inOrder = (sent: unknown, parts: readonly string[]) => {
    const places = parts.map((part) => JSON.stringify(sent).indexOf(part))
    assert.isTrue(
      places.every((place, index) => place > (places[index - 1] ?? -1)),
      `${parts} stand at ${places}`,
    )
  }
  inOrder(messages, ["qbf-capabilities", "## Deep Dive mode (active)", "## Linked chats"])
  const names = ["read_file", "ask_user", "create_workflow", "sub_agents", "corpus_extract", "plan", "ask_linked_chat"]
  inOrder(
    tools,
    [...names, "upload_library_doc", "brain_search", "run_tools"].map((name) => `"name":"${name}"`),
  )
})

test("a personal model gets a prompt of its own", async () => {
  const chat = await TestChat.open(app, [{ steps: [{ text: "Fine." }] }], { model: "vrel-2", vrelRouteHintName: "Law" })
  await chat.ask("Go")
  const sent = JSON.stringify((await app.modelRequests()).at(-1)!.body.messages)
  assert.match(sent, /You are Vrel, the user's personal model.*focused on the \\"Law\\" specialty/)
  assert.notInclude(sent, "qbf-capabilities")
})

test("a bug is reported with the conversation", async () => {
  await app.click(".pane-head [title=More]")
  await app.click("Report a bug")
  await app.click(".bug-report textarea")
  await app.type("It broke")
  await app.click("Include the conversation")
  await app.click("Save report")
  await app.waitFor("Your report was saved, and not sent to anybody.")
  const folder = join(app.userData, "bug-reports")
  const file = join(folder, readdirSync(folder)[0]!)
  await app.waitFor(file)
  const report = readFileSync(file, "utf8")
  assert.match(report, /It broke[\s\S]*Assistant: Fine\./)
  assert.deepEqual(await app.errors(), [])
})
