import { afterAll, assert, beforeAll, expect, test } from "vitest"
import { type App, startApp, store } from "../app.ts"

/** Its height tells from outside whether it has found a way out of its frame. */
const artifact = `Here:
\`\`\`pmr-react
// title: Board
type Props = { data?: unknown }
export default function App({ data }: Props) {
  let isOpen = typeof window.pmr?.invokeTool !== "undefined"
  try { isOpen = Boolean(window.parent.document) } catch {}
  const [lines, setLines] = React.useState<number>(0)
  return <button style={{ height: (isOpen ? 700 : 300) + lines * 10, width: "100%" }} onClick={() => setLines(1)}>Board</button>
}
\`\`\``

const cited = `Here:
\`\`\`html
<!doctype html><a href="http://127.0.0.1:9/source" style="position: fixed; inset: 0">Source</a>
\`\`\``

let app: App

beforeAll(async () => {
  app = await startApp({
    files: { "notes.md": "buy milk\n" },
    script: [
      { when: { user: "Build" }, steps: [{ text: artifact }] },
      { when: { user: "Cite" }, steps: [{ text: cited }] },
      { when: {}, repeat: true, steps: [{ text: "Fine." }] },
    ],
  })
  await app.signUp()
  await app.openChat()
})
afterAll(() => app.close())

test("a component that the model wrote runs beside the chat, shut in its frame", async () => {
  await app.click(".composer textarea")
  await app.type("Build it")
  await app.press("Enter")
  await app.waitUntil(`document.querySelector(".side-panel iframe")?.style.height === "300px"`)
  await app.click(".side-panel iframe")
  await app.waitUntil(`document.querySelector(".side-panel iframe")?.style.height === "310px"`)
  await app.click("Code")
  await app.waitFor("isOpen ? 700 : 300")
  // What was done in it is still there after a look at its code.
  await app.click("Preview")
  await app.waitUntil(`document.querySelector(".side-panel iframe")?.style.height === "310px"`)
  await app.click("[title=Artifacts]")
  await app.waitUntil(`!document.querySelector(".side-panel")`)
})

test("a web link in a page that the model wrote opens outside", async () => {
  await app.page(`${store}.sendMessage("Cite it", ${store}.activeChatId), 1`)
  // It answers presses once it has loaded.
  const opened = () => app.click(".side-panel iframe").then(() => app.opened())
  await expect.poll(opened).toContain("http://127.0.0.1:9/source")
  await app.click("[title=Artifacts]")
})

test("a terminal keeps its screen while another tab is open, and stands beside the chat", async () => {
  const shows = (text: string) => app.waitUntil(`document.querySelector(".xterm-rows")?.innerText.includes("${text}")`)
  await app.click("Terminal")
  await app.waitUntil(`document.activeElement?.closest(".xterm") !== null`)
  await app.type("cat notes.md\n")
  await shows("buy milk")
  // Searches the shell's history. Elsewhere it loads the page again, which would end the shell.
  await app.press("Control+r")
  await app.press("Escape")

  await app.click("Settings")
  await app.waitUntil(`!document.querySelector(".xterm")`)
  await app.click("Sessions")
  await shows("buy milk")

  await app.click("Multi-view")
  await shows("buy milk")
  const tiles = () => app.page<string[]>(`${store}.ui.tiles.map(({ kind }) => kind)`)
  const before = await tiles()
  await app.drag(".tile:first-child .pane-head h1", ".tile:last-child .pane-head h1")
  await app.waitUntil(`${store}.ui.tiles[0].kind === "${before[1]}"`)
  assert.deepEqual(await tiles(), before.toReversed())
  assert.deepEqual(await app.errors(), [])
})
