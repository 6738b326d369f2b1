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
  ["one model answers whatever is chosen", "", ["llama3.2:3b", "gpt-oss-120b"], { model: "gpt-oss-120b" }, 0],
  ["one hosted model without levels answers", "Groq", ["llama-3.3-70b"], { model: "llama-3.3-70b" }, 0],
  ["one hosted model thinks more or less", "Groq", ["gpt-oss-120b"], { model: "claude-opus-5-5", effort: "high" }, 1],
  ["nobody is there to answer", "", [], undefined, 0],
  ["a small and a large one answer", "", ["gpt-5.4-mini", "gpt-5.5"], { model: "claude-opus-5-5", effort: "high" }, 1],
])("where %s, Auto asks only when it matters", async (_name, provider, ids, route, questions) => {
  const { requests } = fakeModel([{ text: '{"model":"claude-opus-5-5","effort":"high"}' }])
  useAppStore.setState({ serverHasModels: true, standIns: { provider, models: ids.map((id) => ({ id })) } })
  assert.deepEqual(await routeTurn(chat, "Hello", openReply("c", "m")), route)
  assert.lengthOf(requests, questions)
})
