import { assert, test } from "vitest"
import type { Chat } from "../../../common/records/chat.ts"
import { type FakeAnswer, fakeModel } from "../../../test/page/fakeModel.ts"
import { useAppStore } from "../../state/store.ts"
import { consultLinkedChat } from "./consultLinkedChat.ts"

/** What the model was sent that answers for a long chat, in which the price was changed at the end. */
async function consult(fields: Partial<Chat>, answers: readonly FakeAnswer[]) {
  const said = (text: string) => ({ id: text, role: "user" as const, createdAt: 0, segments: [{ kind: "text", text }] })
  const talk = Array.from({ length: 100 }, (_, index) => said(`${index} ${"word ".repeat(200)}`))
  const messages = [said("The price is 80."), ...talk, said("The price is 90.")]
  const chat = { projectId: "", model: "m", artifacts: [], createdAt: 0, updatedAt: 0 }
  const linked = { ...chat, id: "b", title: "House", messages, ...fields } as Chat
  useAppStore.setState({ chats: { a: { ...chat, id: "a", title: "Asking", messages: [] }, b: linked } })
  const { log } = fakeModel(answers)
  await consultLinkedChat({ chatId: "a", isStopped: () => false, setCancel() {} } as never, "b", "What is the price?")
  return log.map(([, user]) => user!)
}

test("a long linked chat answers from its newest messages, and knows that others are missing", async () => {
  const [condensed, asked] = await consult({}, [{ text: "It costs 90." }, { text: "90" }])
  assert.match(condensed!, /The price is 90\.$/)
  assert.notInclude(condensed, "The price is 80.")
  assert.match(
    asked!,
    /^user: Here is a briefing on the newest \d+ messages .+ nothing of the \d+ before, from this chat/,
  )
})

test("what was summed up before is told too, and half a briefing is not taken for one", async () => {
  const compaction = { summary: "They build a house.", through: 50, at: 0 }
  const [, asked] = await consult({ compaction }, [{ text: "It co", finish: "content_filter" }, { text: "90" }])
  assert.match(asked!, /with a summary of the \d+ before, .+\n\n<conversation>\nSummary .+\nThey build a house\./)
  assert.match(asked!, /The price is 90\.\n<\/conversation>/)
})
