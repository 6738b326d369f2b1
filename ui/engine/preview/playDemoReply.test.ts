import { assert, test, vi } from "vitest"
import { useAppStore } from "../../state/store.ts"
import { checkReactArtifact } from "../fences/artifactCheck.ts"
import { startEngine } from "../index.ts"
import { sampleCards } from "./sampleArtifacts.ts"

test("a page without the application answers from a script", async () => {
  startEngine()
  const chatId = useAppStore.getState().createChat()
  useAppStore.getState().sendMessage("Draw me a chart", chatId)
  await vi.waitUntil(() => !useAppStore.getState().streaming[chatId], { timeout: 20_000 })
  const { messages, artifacts } = useAppStore.getState().chats[chatId]!
  assert.deepEqual(
    messages[1]!.segments.map(({ kind }) => kind),
    ["thinking", "tools", "text", "artifact", "artifact", "text"],
  )
  assert.deepEqual(
    artifacts.map(({ kind }) => kind),
    ["html", "react"],
  )
}, 30_000)

test("the sample would pass the check that a model's artifact has to pass", async () => {
  assert.deepEqual(await checkReactArtifact(sampleCards), { ok: true, errors: [] })
})
