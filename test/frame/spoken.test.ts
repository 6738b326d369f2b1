import { afterAll, assert, beforeAll, expect, test } from "vitest"
import type { LibraryEntry } from "../../common/records/library.ts"
import { type App, startApp, store } from "../app.ts"
import { TestChat } from "../engine/chat.ts"

let app: App

beforeAll(async () => {
  app = await startApp()
})
afterAll(() => app.close())

/** What a screen reader is told of the element with this role and name. */
async function told(role: string, name: string): Promise<string | undefined> {
  const { nodes } = await app.devtools("Accessibility.getFullAXTree")
  const node = nodes.find((one) => !one.ignored && one.role?.value === role && one.name?.value === name)
  return node && (node.description?.value ?? "")
}

test("the first greeting is said once, when it is whole", async () => {
  await app.page(`
    window.said = []
    const note = () => document.querySelectorAll("[role=status], [aria-live]").forEach(({ textContent: text }) => {
      if (text && said.at(-1) !== text) said.push(text)
    })
    new MutationObserver(note).observe(document.body, { childList: true, characterData: true, subtree: true })`)
  await app.click("Let’s begin")
  await app.waitUntil("said.length")
  const [greeting, ...more] = await app.page<string[]>("said")
  assert.match(greeting!, /^Hi\b.*favorite color\?/s)
  assert.deepEqual(more, [])
  assert.isDefined(await told("article", ""), "it can be read again")
  await app.signUp()
})

test("each answer to a card says what it allows", async () => {
  const chat = await TestChat.open(app, [
    { steps: [{ call: "run_shell", args: { command: "rm -r old" } }] },
    { steps: [{ call: "plan", args: { title: "Tidy up", plan_markdown: "Sweep the **floor**" } }] },
    { steps: [{ text: "Done." }] },
  ])
  await chat.send("Tidy up")
  await app.waitFor("Allow")
  assert.equal(await told("group", "Permission"), "")
  await chat.send("And the cellar")
  await app.waitFor("Waiting for your permission. Your message waits.")
  await app.click("Take back")
  for (const answer of ["Allow", "Deny"]) assert.equal(await told("button", answer), "Deletes data rm -r old")
  await app.click("Deny")
  await app.waitFor("Approve")
  assert.equal(await told("form", "Plan: Tidy up"), "")
  assert.equal(await told("button", "Approve"), "Sweep the floor")
  await app.click("Approve")
  await app.waitFor("Done.")
})

test("a chat's menu gives way to a question", async () => {
  await app.page(`${store}.renameChat(${store}.activeChatId, "Holiday plan")`)
  await app.click("[data-chat-id]", { button: "right" })
  await app.waitFor("Delete chat…")
  assert.isDefined(await told("menu", "Chat"))
  await app.click("Delete chat…")
  await app.waitFor("This permanently deletes")
  assert.match((await told("dialog", "Delete “Holiday plan”?"))!, /^This permanently deletes .* be undone\.$/)
  assert.isUndefined(await told("menu", "Chat"))
  await app.press("Escape")
})

test("the question before a project is deleted tells what goes with it", async () => {
  const name = await app.page<string>(`${store}.projects[0].name`)
  await app.hover("[role=treeitem].project")
  await app.click("[title='Delete project']")
  await app.waitFor("[role=dialog]")
  assert.match((await told("dialog", `Delete “${name}”?`))!, /\bchats?\b/)
  await app.press("Escape")
})

test("a dialog's question is told to whoever the keyboard leads into it", async () => {
  await app.page(`(({ activeChatId, chats, createChat, linkChats, requestChatMove }) => {
    linkChats(createChat(undefined, { inBackground: true }), activeChatId)
    requestChatMove(activeChatId, { projectId: chats[activeChatId].projectId, groupId: null })
  })(${store})`)
  await app.waitFor("Unlink & move")
  assert.match((await told("dialog", "You are about to unlink a chat"))!, /^Moving “Holiday plan” out .* each other\.$/)
  await app.click("Unlink & move")
})

test("a row of the sidebar is called like its chat alone, also while it shows its buttons", async () => {
  await app.hover("[data-chat-id]")
  await app.waitFor("[data-chat-id] [title=Archive]")
  assert.isDefined(await told("treeitem", "Read Holiday plan"))
})

test("of several tiles each is called like its chat", async () => {
  await app.page(`${store}.toggleMultiView()`)
  await app.waitFor(".tiles")
  assert.isDefined(await told("region", "Holiday plan"))
  await app.page(`${store}.toggleMultiView()`)
})

test("Tab leads into a long document without links, where keys scroll it", async () => {
  const text = Array.from({ length: 200 }, (_, line) => `Line ${line}`).join("\n\n")
  const { id } = await app.bridge<LibraryEntry>("library.save", { title: "Long", kind: "markdown" }, text)
  await app.page(`${store}.loadLibrary()`)
  await app.page(`${store}.openLibraryDoc(${JSON.stringify(id)})`)
  await app.waitFor(".doc-frame iframe")
  await app.click("Edit with AI")
  // Until its page has come, Tab passes over the frame.
  const tab = async () => {
    await app.press("Tab")
    return app.page<string>("document.activeElement.tagName")
  }
  await expect.poll(tab).toBe("IFRAME")
})
