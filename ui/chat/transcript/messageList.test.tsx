import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import type { Chat, MessageSegment } from "../../../common/records/chat.ts"
import { useAppStore } from "../../state/store.ts"
import { MessageList } from "./MessageList.tsx"

const segments: readonly MessageSegment[][] = [
  [{ kind: "workspace", card: { type: "search" } }],
  [{ kind: "text", text: "Here I am" }],
]

test("a message that cannot be drawn leaves all others on the screen", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.spyOn(console, "error").mockImplementation(() => {})
  const messages = segments.map((segments, id) => ({ id: `${id}`, role: "assistant", createdAt: 1, segments }))
  useAppStore.setState({ chats: { c: { id: "c", messages } as unknown as Chat } })
  const page = document.createElement("div")
  const root = createRoot(page)
  await act(async () => root.render(<MessageList chatId="c" bottomPad={0} />))
  expect(page.textContent).toContain("This message could not be shown.Here I am")
  await act(async () => root.unmount())
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})
