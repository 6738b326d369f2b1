import { setTimeout as wait } from "node:timers/promises"
import { expect, test } from "vitest"
import { startApp, store } from "../app.ts"
import { DISPLAY_PACKAGES, startDisplay } from "../display.ts"
import { needs } from "../needs.ts"

test("in a real window the browser's keys do nothing, and a companion that is loaded again unfolds", async (context) => {
  needs(context, DISPLAY_PACKAGES)
  await using display = await startDisplay("1600x1000")
  const app = await startApp({
    ...display.withWindow,
    script: [{ steps: [{ call: "desktop_windows", args: {} }] }, { steps: [{ waitMs: 120_000 }] }],
  })
  try {
    await app.signUp()
    await app.openChat()
    await display.run("xdotool", "windowactivate", "--sync", await display.window("Pelmora"))
    const press = (...keys: string[]) => display.run("xdotool", "key", "--delay", "100", ...keys)

    // The box keeps some keys to itself, and so may anything else in the page.
    await app.click(".tree .chat > span", { clicks: 2 })
    await app.waitUntil(`document.activeElement.matches(".rename")`)
    await app.page(`document.activeElement.addEventListener("keydown", (key) => key.ctrlKey && key.stopPropagation())`)
    await press("ctrl+w", "ctrl+p", "a", "Return")
    await app.waitUntil(`document.querySelector(".tree .chat").textContent === "a"`)
    await press("shift+F10")
    await app.waitFor("Put on a schedule…")
    await press("Escape")

    const width = await app.page<number>("outerWidth")
    await app.page(`${store}.sendMessage("Look at my desktop")`)
    await app.waitFor("Restore window")
    await app.waitUntil("outerWidth < 600")
    // After each change of its size the window looks once whether it has become too small.
    await wait(500)
    await press("F5")
    await expect.poll(() => app.page("outerWidth").catch(() => 0), { timeout: 15_000 }).toBe(width)
  } finally {
    await app.close()
  }
})
