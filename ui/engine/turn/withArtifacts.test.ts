import { assert, test } from "vitest"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { AppStore } from "../../state/store.ts"
import { withArtifacts } from "./withArtifacts.ts"

const artifact = (id: string) => ({ id, title: "Map" }) as ChatArtifact

test.each([
  ["opens beside the chat", "composer", "new"],
  ["waits for somebody who is in the one before", "artifact-panel", "old"],
  ["waits for somebody who reads one on a phone", "phone-sheet", "old"],
])("the next version of a page %s", (_name, place, shown) => {
  document.body.innerHTML = `<div class="${place}"><button></button></div>`
  document.querySelector("button")?.focus()
  const ui = { activeArtifactId: "old", coveredChatId: "a" }
  const state = { activeChatId: "a", chats: { a: { artifacts: [artifact("old")] } }, ui } as unknown as AppStore
  const changed = withArtifacts(state, "a", [artifact("new")])
  assert.equal((changed.ui ?? ui).activeArtifactId, shown)
  assert.equal(changed.chats?.a?.artifacts.length, 2)
})
