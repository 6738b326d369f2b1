import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type App, settled, startApp, store } from "../app.ts"
import { longTitle, longWorkflow, setTextSize, wideText } from "./longContent.ts"

const board = "```pmr-react\n// title: Board\nexport default () => <h1>Board</h1>\n```"
const task = { title: longTitle, prompt: "Reconcile.", tldr: "The import drops three rows of the March statement." }

let app: App

const fits = async (screen: string) => expect.soft(await app.cutOff(), screen).toEqual([])
const hasFocus = (selector: string) => app.waitUntil(`document.activeElement.matches(${JSON.stringify(selector)})`)
const isGone = (selector: string) => app.waitUntil(`!document.querySelector(${JSON.stringify(selector)})`)

async function say(text: string): Promise<void> {
  await app.click(".draft")
  await app.type(`${text}\n`)
}

/**
 * As somebody without a mouse does. The way must not lead through a frame: its process hands the focus on in its own
 * time, and the next key would be pressed before that.
 */
async function tabToAndPress(name: string, key: "Tab" | "Shift+Tab"): Promise<void> {
  const isThere = `(({ title, textContent }) => (title || textContent).trim().startsWith("${name}"))(document.activeElement)`
  for (let presses = 0; !(await app.page(`document.activeElement.matches("button") && ${isThere}`)); presses++) {
    if (presses > 80) throw new Error(`Tab does not reach "${name}".`)
    await app.press(key)
  }
  // A card takes no press in the moment in which it appears.
  await app.waitUntil(`!document.activeElement.closest("[aria-disabled=true]")`)
  await app.press("Enter")
}

async function fitsUntilEscape(layer: string): Promise<void> {
  await app.waitFor(layer)
  await fits(layer)
  await app.press("Escape")
  await isGone(layer)
}

beforeAll(async () => {
  app = await startApp({
    files: { "old/a.txt": "a", "Reconciliation of the statements.md": `# ${longTitle}\n\n${wideText}` },
    script: [
      { steps: [{ text: wideText }, { call: "run_shell", args: { command: "rm -r old" } }] },
      {
        steps: [
          { call: "read_file", args: { path: "no" } },
          { call: "suggest_task", args: task },
        ],
      },
      { when: { user: "Bank" }, steps: [{ call: "request_sign_in", args: { service: "Landesbank", username: true } }] },
      { when: { user: "Build" }, steps: [{ text: board }] },
      { when: {}, repeat: true, steps: [{ text: "Fine." }] },
    ],
  })
  await app.signUp()
  await app.openChat()
  await app.page(`${store}.renameChat(${store}.activeChatId, "${longTitle}")`)
  // The window itself, since the system's buttons take their part of the title bar.
  const { windowId } = await app.devtools("Browser.getWindowForTarget", {})
  await app.devtools("Browser.setWindowBounds", { windowId, bounds: { width: 720, height: 480 } })
  await app.waitFor(".bar-tools:not(.away)")
  await setTextSize(app, 1.25)
})
afterAll(() => app.close())

test("cards fit into a small window with large text, and an answered one hands the focus to the message box", async () => {
  await fits("empty chat")
  await say("Tidy up")
  await app.waitFor("Deletes data")
  await fits("approval")
  await tabToAndPress("Allow", "Shift+Tab")
  await hasFocus(".draft")
  await app.waitFor(".tasks")
  await app.waitUntil(settled)
  await fits("suggested task")
  await say("Bank")
  await app.waitFor("Sign in to Landesbank")
  await fits("sign-in card")
})

test("an artifact that has to cover its chat waits until it is opened, then takes the keys and gives them back", async () => {
  await app.press("Control+n")
  await say("Build it")
  await app.type("In blue")
  await app.waitFor(".artifact")
  await app.type(", please")
  expect(await app.page(`document.activeElement.value`)).toBe("In blue, please")
  await tabToAndPress("Board", "Shift+Tab")
  await app.waitFor(".side-panel.over")
  await hasFocus(".side-panel *")
  expect(await app.page(`document.querySelector(".pane").inert`)).toBe(true)
  await fits("artifact")
  await tabToAndPress("Close the panel", "Tab")
  await hasFocus(".artifact button")
  await app.page(`${store}.setChatDraft(${store}.activeChatId, "")`)
})

test("menus and dialogs stay inside the window", async () => {
  await app.press("Control+k")
  await app.waitFor(".palette")
  await app.press("ArrowUp")
  await fitsUntilEscape(".palette")
  await app.press("Control+Shift+?")
  await fitsUntilEscape(".shortcuts")
  for (const button of ["App menu", "Recent activity", ".controls .picker", "Deep Dive"]) {
    await app.click(button)
    await fitsUntilEscape(".floating")
  }
  await app.click(".draft")
  await app.type("/")
  await fitsUntilEscape(".typed-menu")
  await app.press("Backspace")
  await app.click("Share this chat with a teammate")
  await fitsUntilEscape(".share-dialog")
  await app.click(".tree .place:last-child .chat", { button: "right" })
  await app.click("Delete chat…")
  await fitsUntilEscape(".floating")
})

test("the sidebar gives way to the Assistant, which covers a view that has no room beside it", async () => {
  await app.click(".draft")
  await app.press("Control+j")
  await hasFocus(".assistant-full .draft")
  await fits("Assistant alone")
  await app.click(".tab[aria-current]")
  await isGone(".assistant-full")

  await setTextSize(app, 1)
  await app.click(".draft")
  await app.press("Control+j")
  await app.waitFor(".rail")
  await hasFocus(".assistant-dock .draft")
  await fits("dock")
  await app.press("Control+j")
  await hasFocus(".view .draft")
  await setTextSize(app, 1.25)
})

test("four tiles keep their size", async () => {
  await app.click("Multi-view")
  await app.page(`for (const title of ["Two", "Three", "Four"]) ${store}.createChat(undefined, { title })`)
  await app.waitFor(".tile:nth-child(4)")
  await fits("tiles")
  await app.click("Multi-view")
})

test("a document is seen beside its chat, and the focus follows what is opened and closed", async () => {
  await app.click("Library")
  await app.choose({ files: [join(app.work, "Reconciliation of the statements.md")] })
  await app.click(".library-tools .primary")
  await app.waitFor(".doc-open")
  await fits("library")
  await tabToAndPress("Reconciliation", "Shift+Tab")
  await hasFocus(".doc-viewer *")
  await app.hover(".doc-frame iframe")
  await fits("document")
  await tabToAndPress("Version history", "Tab")
  await hasFocus(".doc-versions *")
  expect(await app.page(`document.querySelector(".doc-head").inert`)).toBe(true)
  await fitsUntilEscape(".doc-versions")
  await hasFocus('[title^="Version history"]')
  await app.press("Escape")
  await hasFocus(".doc-open")
})

test("the other tabs fit", async () => {
  await app.click("Fork Tree")
  await app.waitFor(".fork-node")
  await fits("fork tree")

  await app.page(`${store}.saveWorkflow(${JSON.stringify(longWorkflow)})`)
  await app.click("Workflows")
  await app.waitFor(".step-card")
  await fits("workflow")
  await app.click(".step-card")
  await fitsUntilEscape(".overlay")
  await app.click("Routines")
  await app.click(".lists header .icon-button")
  await app.waitFor(".editor .name")
  await fits("routine")

  await app.click(".tab[title=Memory]")
  await app.click("[title='New note']")
  await hasFocus(".note-drawer textarea")
  await fits("note")
  await app.click(".note-drawer [title=Close]")
  await app.click("Brain")
  await app.click("Bulk add")
  await fitsUntilEscape(".bulk-add")
  await app.click("New entry")
  await fitsUntilEscape(".brain-editor")

  await app.click("Settings")
  for (const section of [1, 2, 3, 4, 6, 5]) {
    await app.click(`.settings-rail .row:nth-of-type(${section})`)
    await fits(`settings ${section}`)
  }
  for (const tab of [2, 3, 4]) {
    await app.click(`.settings-page .segments button:nth-child(${tab})`)
    await fits(`connections ${tab}`)
  }
  expect(await app.errors()).toEqual([])
})
