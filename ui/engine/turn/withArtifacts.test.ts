import { assert, test } from "vitest"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { AppStore } from "../../state/store.ts"
import { withArtifacts } from "./withArtifacts.ts"

const artifact = (id: string, title: string) => ({ id, title }) as ChatArtifact

test.each([
  ["its next version takes its place", "Map", "new"],
  ["another one waits as its card", "Budget", "old"],
])("while somebody looks at an artifact, %s", (_name, title, shown) => {
  const ui = { activeArtifactId: "old", coveredChatId: "a" }
  const state = { activeChatId: "a", chats: { a: { artifacts: [artifact("old", "Map")] } }, ui } as unknown as AppStore
  const changed = withArtifacts(state, "a", [artifact("new", title)])
  assert.equal((changed.ui ?? ui).activeArtifactId, shown)
  assert.equal(changed.chats?.a?.artifacts.length, 2)
})
