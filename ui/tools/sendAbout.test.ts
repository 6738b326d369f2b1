import { expect, test, vi } from "vitest"
import { useAppStore } from "../state/store.ts"
import { sendAbout } from "./sendAbout.ts"

test("a saved key stays out of the chat when the user points at where it stands", async () => {
  vi.stubGlobal("pmr", { hideKeys: async (text: string) => text.replaceAll("key-123", "{{env:KEY}}") })
  const chatId = useAppStore.getState().createChat()
  await sendAbout({ label: "Wifi key-123", text: "<p>key-123</p>" }, "Shorter", chatId)
  const [message] = useAppStore.getState().chats[chatId]!.messages
  expect(message?.segments[0]).toEqual({ kind: "context", label: "Wifi {{env:KEY}}", text: "<p>{{env:KEY}}</p>" })
})
