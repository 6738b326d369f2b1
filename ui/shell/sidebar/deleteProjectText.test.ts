import { assert, test } from "vitest"
import type { Chat } from "../../../common/records/chat.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { deleteProjectText } from "./deleteProjectText.ts"

const chats = Object.fromEntries(
  ["a", "b", "old"].map((id) => [id, { id, archived: id === "old" || undefined } as Chat] as const),
)
const cases = [
  [["a", "b", "old"], "This permanently deletes 2 chats. 1 archived chat kept."],
  [["a"], "This permanently deletes 1 chat."],
  [["old"], "No active chats. 1 archived chat will be kept."],
  [[], "This project is empty."],
] as const

for (const [chatIds, text] of cases) {
  test(text, () => assert.equal(deleteProjectText({ chatIds, groups: [] } as unknown as Project, chats), text))
}
