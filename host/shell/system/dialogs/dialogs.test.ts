import { homedir } from "node:os"
import { expect, onTestFinished, test, vi } from "vitest"
import { DISPLAY_PACKAGES, startDisplay } from "../../../../test/display.ts"
import { needs } from "../../../../test/needs.ts"
import type { Session } from "../../protocol/connection.ts"
import { browserDialogs } from "./browser.ts"
import { createDialogs } from "./index.ts"

/** A page whose user types these answers, one for each question. */
function pageAnswering(...answers: string[]): Session {
  const page: unknown = { send: async () => ({ result: { value: answers.shift() } }) }
  return page as Session // the dialogs ask nothing else of it
}

test("a file dialog stays in front of other windows, and further clicks queue no more of them", async (context) => {
  needs(context, [...DISPLAY_PACKAGES, "x11-utils", "zenity"])
  await using display = await startDisplay()
  for (const [name, value] of Object.entries({ ...display.env, HOME: display.folder })) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())
  const dialogs = createDialogs({ mainPage: () => pageAnswering(), scratchFolder: () => display.folder })

  const first = dialogs.openFiles({ title: "Attach" })
  expect(await dialogs.openFiles({ title: "Again" })).toEqual([])
  const dialog = await display.window("Attach")
  await expect.poll(() => display.run("xprop", "-id", dialog, "_NET_WM_STATE"), { timeout: 15_000 }).toContain("ABOVE")
  await display.run("wmctrl", "-i", "-c", dialog)
  expect(await first).toEqual([])
})

test("without the system's dialog, a mistyped folder is asked for again, and ~ is the home folder", async () => {
  expect(await browserDialogs(pageAnswering("/no/such/folder", "~")).openFolder()).toBe(homedir())
})
