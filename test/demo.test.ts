import { afterAll, assert, beforeAll, test } from "vitest"
import { type App, startApp, store } from "./app.ts"

let app: App

beforeAll(async () => {
  app = await startApp({ features: { demo: true } })
  await app.page(`${store}.endIntro(true)`)
  await app.devtools("Page.navigate", { url: await app.page<string>(`location.origin + "/?collab-demo"`) })
  await app.waitUntil(`location.search && window.__pmrCollabDemo && ${store}.account.id === "demo-user"`)
})
afterAll(() => app?.close())

test("the demo's document is shared and edited without anybody having signed in to a server", async () => {
  assert.isFalse(await app.bridge("isSignedIn"))
  await app.waitFor("IC memo — retention discrepancy")
  await app.click("Library")
  await app.click("Cloud")
  await app.click("See and change who has access")
  await app.click("Counsel")
  await app.waitUntil(`__pmrCollabDemo.shares.length === 2`)
  await app.press("Escape")

  await app.click("Series B diligence — open questions")
  await app.click("Co-edit")
  await app.click(".cm-line")
  await app.press("End")
  await app.type(" for Monday")
  await app.waitUntil(`__pmrCollabDemo.updates.length > 0`)
  await app.click("History")
  await app.click("Save a named version")
  await app.type("Good\n")
  const version = await app.waitUntil<object>(`__pmrCollabDemo.versions[0]`)
  assert.include(version, { id: "v1", label: "Good", named: true })
  assert.include(await app.page<string>(`__pmrCollabDemo.versions[0].markdown`), "open questions for Monday")
})

/** A sample run goes by the clock, with six seconds for each step. */
const passStep = () => app.page(`{ const { now } = Date; Date.now = () => now() + 6_000 }`)

test("a sample workflow runs on its schedule's automation, waits for approval and ends", async () => {
  await app.click("Workflows")
  await app.click("Weekly revenue digest")
  await app.click("Run now")
  await app.waitFor("Running · Watch")
  await passStep()
  await app.click("Needs your approval · Watch")
  await app.waitFor("Waiting for you after “Gather signals”")
  await app.click("Request changes")
  await app.type("Make it short")
  await app.click("Send back with notes")
  await app.waitFor("Sent back with your notes.")
  await passStep()
  await app.waitFor("It has read your note: Make it short")
  await app.waitFor("Finished.")
  assert.deepEqual(await app.errors(), [])
})
