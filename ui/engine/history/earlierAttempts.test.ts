import { assert, test } from "vitest"
import type { MessageSegment } from "../../../common/records/chat.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import { earlierAttemptsBlock } from "./earlierAttempts.ts"

/** Adds a request and the answer to it, in which a command ran. */
function addTurn(chatId: string, name: string, command: string): void {
  const steps = [{ id: command, name: "run_shell", label: `Run command · ${command}`, status: "done" as const }]
  const answer: MessageSegment = { kind: "tools", title: "Tools", collapsed: true, steps }
  useAppStore.setState((state) =>
    changeChat(state, chatId, ({ messages }) => ({
      messages: [
        ...messages,
        { id: `${name}?`, role: "user", createdAt: 1, segments: [{ kind: "text", text: name }] },
        { id: name, role: "assistant", createdAt: 1, segments: [answer] },
      ],
    })),
  )
}

test("who tries again is told what each attempt before has done, and nothing else is", () => {
  const { createChat, forkChat } = useAppStore.getState()
  const told = (id: string) => {
    const { chats } = useAppStore.getState()
    return earlierAttemptsBlock(chats[id]!, chats).match(/Run command · \w+/g) ?? []
  }
  const first = createChat()
  addTurn(first, "hello", "greet")
  addTurn(first, "mail", "send")
  addTurn(first, "later", "sweep")
  const second = forkChat(first, 2, { forkedFromMessageId: "mail?" })
  addTurn(second, "mail again", "resend")
  const third = forkChat(second, 2, { forkedFromMessageId: "mail again?" })
  addTurn(third, "mail once more", "none")
  assert.deepEqual([first, second, third].map(told), [
    [],
    ["Run command · send"],
    ["Run command · send", "Run command · resend"],
  ])
  addTurn(third, "thanks", "wave")
  assert.deepEqual(told(third), [])
  const branch = forkChat(first, 4, { forkedFromMessageId: "mail" })
  addTurn(branch, "another", "x")
  assert.deepEqual(told(branch), [])
})
