import { afterAll, beforeAll, expect, test } from "vitest"
import { type App, settled, startApp, store } from "../app.ts"

let app: App

beforeAll(async () => {
  app = await startApp({
    script: [{ when: {}, repeat: true, steps: [{ text: "Fine." }] }],
    args: ["--pmr-profile=Team A/B"],
  })
  await app.signUp()
  await app.openChat()
})
afterAll(() => app.close())

test("a playbook is written, and run from the palette with its steps", async () => {
  await app.page(`${store}.togglePlaybookCreator(true)`)
  await app.click(".playbook input")
  await app.type("Lease check")
  await app.click(".playbook textarea")
  await app.type("Count the notice period twice.")
  await app.click("Create playbook")
  await app.waitFor("Playbook “Lease check” created and attached to this chat.")
  await app.click("Dismiss")
  await app.waitUntil(`!document.querySelector(".toast")`)

  await app.page(`${store}.attachPlaybook(null)`)
  await app.press("Control+k")
  await app.waitFor(".palette")
  await app.type("lease\n")
  await app.waitFor(".turn .prose")
  await app.waitUntil(settled)
  expect(JSON.stringify(await app.modelRequests())).toContain("Count the notice period twice.")
})

test("recent activity leads back to a chat, and a toast keeps clear of its message box", async () => {
  await app.click("Settings")
  await app.page(`${store}.pushToast({ kind: "info", text: "Stays", ttl: 0 })`)
  await app.click("Recent activity")
  await app.click(".event:enabled")
  const edge = (selector: string, side: string) =>
    `document.querySelector("${selector}")?.getBoundingClientRect().${side}`
  await app.waitUntil(`${edge(".toast", "bottom")} < ${edge(".composer", "top")}`)
  await app.click("Dismiss")
})

test("the title bar names the profile, and its menu leads to a tab and to the shortcuts", async () => {
  await app.waitFor("Team AB")
  await app.click("App menu")
  await app.click(".app-menu [role=group]:nth-child(2) [role=menuitem]:nth-of-type(2)")
  await app.waitUntil(`${store}.nav === "forktree" && !document.querySelector(".app-menu")`)
  await app.click("App menu")
  await app.click("Keyboard shortcuts")
  await app.waitFor("Toggle projects sidebar")
  await app.press("Escape")
  await app.waitUntil(`!document.querySelector(".shade")`)
  await app.click("Sessions")
})

test("a terminal is renamed and closed in its row", async () => {
  await app.page(`void ${store}.createTerminal()`)
  await app.waitFor(".xterm-rows")
  await app.click(".tree .terminal > span", { clicks: 2 })
  await app.type("Builds\n")
  await app.waitUntil(`Object.values(${store}.terminals)[0].label === "Builds"`)
  await app.hover(".tree .terminal")
  await app.click('.tree .terminal [title="Close terminal"]')
  await app.waitUntil(`!document.querySelector(".tree .terminal, .xterm")`)
})

test("a chat goes into a group, and an archived row hands the focus to another", async () => {
  await app.click("New group")
  await app.type("Leases\n")
  await app.drag(".tree .chat", ".tree .group")
  await app.waitFor('.tree .chat[aria-level="3"]')

  await app.page(`document.querySelector(".tree .chat").focus()`)
  await app.waitFor('.tree .chat [title="Archive"]')
  for (const key of ["Tab", "Tab", "Enter"]) await app.press(key)
  await app.waitUntil(`!document.querySelector(".tree .chat") && document.activeElement.matches(".tree .row")`)
})

test("a long list is still drawn to its end after a filter that matched nothing", async () => {
  await app.page(`for (let n = 1; n <= 120; n++) ${store}.createChat(undefined, { title: "Number " + n + "." })`)
  await app.click("Filter projects and chats")
  await app.type("z")
  await app.waitFor("Nothing matches “z”.")
  await app.press("Backspace")
  await app.waitFor("Number 119.")
  await app.page(`document.querySelector(".tree").scrollTop = 10_000`)
  await app.waitFor("Number 2.")
  expect(await app.errors()).toEqual([])
})

test("an interface that cannot be drawn says so, and comes back", async () => {
  await app.page("void __pmrStore.setState({ toasts: null })")
  await app.waitFor("Something went wrong")
  await app.click("Reload")
  await app.waitUntil(`!document.querySelector(".crash")`).catch(() => {}) // the page may just be on its way
  await app.waitFor("Filter projects and chats")
})
