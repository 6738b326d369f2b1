import { afterAll, beforeAll, expect, test } from "vitest"
import { type App, settled, startApp, store } from "../app.ts"
import { longTitle, longWorkflow, setTextSize, wideText } from "../frame/longContent.ts"

let app: App

const fits = async (screen: string) => expect.soft(await app.cutOff(), screen).toEqual([])

async function openTab(name: string): Promise<void> {
  while (!(await app.page(`!!document.querySelector(".phone-tabs")`))) {
    const screen = `history.state?.pmrScreen`
    const left = JSON.stringify(await app.page(screen))
    await app.click("Back")
    await app.waitUntil(`${screen} !== ${left}`)
    await app.cutOff()
  }
  await app.click(name)
}

beforeAll(async () => {
  app = await startApp()
  await app.resize(390, 844)
})
afterAll(() => app.close())

test("the welcome fits a phone", async () => {
  await app.setModelScript([{ when: {}, repeat: true, steps: [{ text: wideText }] }])
  await app.click("Let’s begin")
  await app.waitFor(".welcome-input")
  await fits("welcome")
  await app.signUp()
  await setTextSize(app, 1.25)
})

test("a chat and its fork fit, and a finger that is held down opens what can be done with them", async () => {
  await app.click("New chat")
  await app.click("Message…")
  await app.type("Compare them")
  await app.click("Send")
  await app.waitFor("Landesbank_Liechtenstein")
  await app.waitUntil(settled)
  await app.page(`${store}.renameChat(${store}.activeChatId, "${longTitle}")`)
  await fits("chat")
  await app.page(`void ${store}.forkChat(${store}.activeChatId)`)
  await openTab("Forks")
  await app.waitFor(".phone-fork > .i")
  await fits("forks")

  await app.click("Chats")
  await app.waitFor("Open a shared chat")
  await app.hold(".phone-row", ".phone-sheet")
  await fits("actions")
  await app.click("Archive")
  await app.waitUntil(`document.querySelectorAll(".phone-row").length === 1`)
})

test("a note and an entry of the brain are written and read", async () => {
  await openTab("Memory")
  await app.click("New note")
  await app.type("Statements")
  await app.click("textarea")
  await app.devtools("Input.insertText", { text: wideText })
  await fits("new note")
  await app.click("Save")
  await app.click(".phone-row:has(time):last-child")
  await app.waitFor(".phone-body table")
  await fits("note")

  await openTab("Company Brain")
  await app.click("New entry")
  await app.type("Refunds")
  await app.click("Save")
  await app.waitFor("A title and content are required.")
  await app.click("Dismiss")
  await app.click("textarea")
  await app.devtools("Input.insertText", { text: wideText })
  await app.click("Save")
  await app.waitFor("Search the brain…")
  await app.click("Refunds")
  await app.waitFor("Procedures · Never verified")
  await fits("entry")
})

test("an invitation with a long address can be withdrawn", async () => {
  await openTab("Settings")
  await app.click("E-mail address")
  await app.type("somebody.with.a.rather.long.name@accounting.example.org\n")
  await app.hover("Withdraw this invitation")
  await fits("friends")
  await app.click("Withdraw this invitation")
  await app.waitUntil(`!document.querySelector(".friend")`)
  await app.click(".phone-swatches button:last-child")
  await app.waitUntil(`${store}.settings.accentUserSet`)
  await fits("account")
})

test("a run's wide output scrolls inside itself", async () => {
  await app.page(`${store}.saveWorkflow(${JSON.stringify(longWorkflow)})`)
  await openTab("Flows")
  await app.click(longTitle)
  await app.click("Run now")
  await app.click("Run in the cloud")
  await app.click("Waiting for approval")
  await app.waitFor(".held-output table")
  await fits("held run")
  await app.click("Approve")
  await app.waitFor(".phone-run > .prose table")
  await fits("run")
})

test("a link in a document opens outside, a PDF is not shown as its bytes, and then one signs out", async () => {
  // Where it has no origin, a look at its storage must not end its script.
  const page = `<body><script>
    localStorage.seen = Number(localStorage.getItem("seen")) + 1
    document.body.innerHTML = '<a href="https://example.org/fair" style="position: fixed; inset: 0">Fair ' + localStorage.seen
  </script>`
  await app.page(`${store}.createCloudDocument("Links", "html", ${JSON.stringify(page)})`)
  await app.page(`${store}.createCloudDocument("Scan", "pdf", "data:application/pdf;base64,JVBERi0x")`)
  await openTab("Library")
  await app.click("Links")
  // Nothing outside the frame tells when its page is there.
  await expect
    .poll(async () => (await app.page(`!!document.querySelector(".phone-sheet")`)) || app.click("iframe"), {
      timeout: 15_000,
      interval: 500,
    })
    .toBe(true)
  await app.click("Open")
  await expect.poll(() => app.opened()).toEqual(["https://example.org/fair"])
  await app.click("Back")
  await app.click("Scan")
  await app.waitUntil(`document.querySelector("iframe")?.srcdoc.includes("PDF documents open in")`)
  await fits("pdf")

  await openTab("Settings")
  await app.click("Sign out")
  await app.waitFor("Sign out?")
  await app.click(".phone-sheet .danger")
  await app.waitUntil(`${store}.auth.status === "signedOut" && !${store}.account`)
  expect(await app.errors()).toEqual([])
})
