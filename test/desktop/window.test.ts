import { assert, test } from "vitest"
import { startApp } from "../app.ts"
import { DISPLAY_PACKAGES, startDisplay } from "../display.ts"
import { needs } from "../needs.ts"

test("the application opens a real window", async (context) => {
  needs(context, DISPLAY_PACKAGES)
  await using display = await startDisplay()
  const app = await startApp(display.withWindow)
  try {
    assert.equal(await display.window("Pelmora"), await display.run("xdotool", "getactivewindow"))
  } finally {
    await app.close()
  }
})
