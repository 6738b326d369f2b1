import { assert, test } from "vitest"
import { fakeModel } from "../../../test/page/fakeModel.ts"
import { useAppStore } from "../../state/store.ts"
import { openReply } from "./reply.ts"
import { routeTurn } from "./turnRoute.ts"

const chat = {
  ...{ id: "c", projectId: "", title: "", model: "auto" },
  messages: [],
  artifacts: [],
  createdAt: 0,
  updatedAt: 0,
}

test.each([
  ["one model answers whatever is chosen", ["llama3.2:3b", "qwen3:32b"], { model: "qwen3:32b" }, 0],
  ["nobody is there to answer", [], undefined, 0],
  ["a small and a large one answer", ["gpt-5.4-mini", "gpt-5.5"], { model: "claude-opus-5-5" }, 1],
])("where %s, Auto asks only when it matters", async (_name, ids, route, questions) => {
  const { requests } = fakeModel([{ text: '{"model":"claude-opus-5-5"}' }])
  useAppStore.setState({ serverHasModels: true, standIns: { provider: "", models: ids.map((id) => ({ id })) } })
  assert.deepEqual(await routeTurn(chat, "Hello", openReply("c", "m")), route)
  assert.lengthOf(requests, questions)
})
