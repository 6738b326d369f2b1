import { setTimeout as wait } from "node:timers/promises"
import { afterAll, assert, beforeAll, test } from "vitest"
import { type App, settled, startApp, store } from "../app.ts"

let first: App
let second: App

beforeAll(async () => {
  first = await startApp({
    script: [
      { when: { user: "story" }, repeat: true, steps: [{ text: "Once upon a time" }, { waitMs: 6_000 }] },
      { repeat: true, steps: [{ text: "Noted." }] },
    ],
  })
  await first.signUp()
  await first.openChat()
  await first.waitUntil(`${store}.chats[${store}.activeChatId]?.model === "claude-sonnet-5"`)
  // By then it is on the disk.
  await wait(1_500)
  second = await first.startSecond()
})
afterAll(async () => {
  await second.quit()
  await first.close()
})

const box = `document.querySelector('textarea[aria-label="Message"]')`
/** Longer than it takes until each window has heard of the other. */
const heard = () => wait(3_000)

test("what waits in one window to be sent is no draft in the other one, and is sent once", async () => {
  const id = await first.page<string>(`${store}.activeChatId`)
  await second.page(`${store}.selectChat("${id}")`)
  await first.click('textarea[aria-label="Message"]')
  await first.type("Tell a story\n")
  await first.waitFor("Once upon a time")
  await first.click('textarea[aria-label="Message"]')
  await first.type("And a poem\n")
  await heard()
  assert.equal(await second.page(`${box}.value`), "")
  await second.click('textarea[aria-label="Message"]')
  await second.type("Not yet")
  await first.waitUntil(`${store}.chats["${id}"].messages.length === 4 && ${settled}`)
  await heard()
  assert.equal(await second.page(`${box}.value`), "Not yet")
})

test("a note that takes its time to be saved does not come back as unsaved", async () => {
  await first.page(`void ${store}.setNav("memory")`)
  await first.click("Write the first note")
  await first.waitFor(".note-editor")
  await first.type("Bring the tent.")
  await heard()
  // The disk is slow.
  await first.page(`{
    const { save } = pmr.memory
    pmr.memory.save = async (input) => {
      await new Promise((done) => setTimeout(done, 2500))
      return save(input)
    }
  }`)
  await first.click("Save")
  await first.waitUntil(`!document.querySelector(".note-editor")`)
  await heard()
  for (const app of [first, second]) assert.deepEqual(await app.page(`Object.keys(${store}.unsaved)`), [])
})

test("what waited in a window that has crashed is in the message box at the next start", async () => {
  const id = await first.page<string>(`${store}.activeChatId`)
  await first.page(`${store}.setNav("sessions"), ${store}.sendMessage("Another story", "${id}")`)
  await first.click('textarea[aria-label="Message"]')
  await first.press("Control+A")
  await first.type("And a song\n")
  await heard()
  await first.kill()
  await first.start()
  await first.waitUntil(`${box}?.value.startsWith("And a song")`)
})

test("an answer that a crash has cut off is over in every window, also when one of them saves the chat", async () => {
  const chat = `${store}.chats["${await first.page<string>(`${store}.activeChatId`)}"]`
  await first.page(`${store}.sendMessage("A last story", ${chat}.id)`)
  await heard()
  await Promise.all([first.kill(), second.kill()])
  await first.start()
  await second.start()
  await first.page(`${store}.renameChat(${chat}.id, "Stories")`)
  await second.waitUntil(`${chat}.title === "Stories"`)
  for (const app of [first, second]) {
    assert.deepEqual(await app.page(`${chat}.messages.filter(({ streaming }) => streaming)`), [])
    assert.include(await app.page<string>(`JSON.stringify(${chat}.messages)`), "Interrupted")
  }
})
