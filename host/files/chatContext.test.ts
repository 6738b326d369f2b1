import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { createChatContext } from "./chatContext.ts"

test("transcripts are kept by message and dropped with their chat", async () => {
  using fake = createFakeHost()
  const store = createChatContext(fake.host.dataFile("chat-context"))
  await store.put("c1", "m1", [{ role: "user" }])
  await store.put("c1", "m2", [])
  assert.deepEqual(await store.get("c1", ["m1", "m2", "m3", "../m1"]), { m1: '[{"role":"user"}]', m2: "[]" })
  await store.drop("c1", "m1")
  assert.deepEqual(await store.get("c1", ["m1", "m2"]), { m2: "[]" })
  await store.drop("c1")
  await store.drop("c1")
  assert.deepEqual(await store.get("c1", ["m2"]), {})
})

const refused = [
  ["no list", ["c1", "m1", {}], "messages must be an array"],
  ["a path in the message id", ["../c1", "a/b", []], "bad message id"],
  ["a long message id", ["c1", "m".repeat(65), []], "bad message id"],
  ["a path in the chat id", ["..", "m1", []], "bad chat id"],
] as const

for (const [name, [chatId, messageId, messages], message] of refused) {
  test(`refuses ${name}`, async () => {
    using fake = createFakeHost()
    const store = createChatContext(fake.host.dataFile("chat-context"))
    const failure = await store.put(chatId, messageId, messages).catch((error: Error) => error.message)
    assert.equal(failure, message)
  })
}
