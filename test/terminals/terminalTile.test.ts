import { afterAll, assert, beforeAll, test, vi } from "vitest"
import { type App, startApp } from "../app.ts"

let app: App

const script = String.raw`printf '|😀😀😀|\033[6n'; read -rsdR place; echo; echo "column $(cut -d';' -f2 <<< "$place")"
printf '\033]8;;http://127.0.0.1:9/page\033\\\033[4mLINK\033[0m\033]8;;\033\\\n'
read -rsp 'Passwort für ada: ' word; echo; echo thanks
`

beforeAll(async () => {
  app = await startApp({ files: { "ask.sh": script } })
  await app.signUp()
  await app.openChat()
})
afterAll(() => app.close())

const shows = (text: string) => app.waitUntil(`document.querySelector(".xterm-rows")?.innerText.includes("${text}")`)
const hasFocus = `document.activeElement?.closest(".xterm") != null`

test("a terminal counts emoji as programs do, opens links, lists no password and can be left by a key", async () => {
  await app.click("Terminal")
  await app.waitUntil(hasFocus)
  await app.waitUntil(`document.querySelector(".xterm-rows").innerText.trim()`)
  await app.type("bash ask.sh\n")
  await shows("column 9")
  await shows("Passwort für ada")
  await app.type("hunter2\n")
  await shows("thanks")

  await app.press("Shift+F6")
  assert.isFalse(await app.page(hasFocus))

  // The widget looks for a link once the pointer rests on it.
  const place = await app.page<{ x: number; y: number }>(`(() => {
    const link = [...document.querySelectorAll(".xterm-rows span")].find((one) => one.textContent === "LINK")
    const { x, y, height } = link.getBoundingClientRect()
    return { x: x + 10, y: y + height / 2 }
  })()`)
  await app.devtools("Input.dispatchMouseEvent", { ...place, type: "mouseMoved" })
  await app.waitUntil(`document.querySelector(".xterm-cursor-pointer") !== null`)
  for (const type of ["mousePressed", "mouseReleased"] as const) {
    await app.devtools("Input.dispatchMouseEvent", { ...place, type, button: "left", clickCount: 1 })
  }
  await vi.waitFor(async () => assert.include(await app.opened(), "http://127.0.0.1:9/page"), 15_000)

  await app.click("Jump to a prompt (1)")
  await app.waitFor("Everything you sent in this terminal, newest last.")
  assert.match(await app.page(`document.querySelector(".prompts").innerText`), /bash ask\.sh\s*$/)
  assert.deepEqual(await app.errors(), [])
})
