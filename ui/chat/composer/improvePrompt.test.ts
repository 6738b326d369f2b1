import { assert, test } from "vitest"
import type { ChatMessage } from "../../../common/records/chat.ts"
import { text, toolSchema } from "../../../common/tools/schema.ts"
import { fakeModel } from "../../../test/page/fakeModel.ts"
import { improvePrompt } from "./improvePrompt.ts"

const never = new AbortController().signal
const said = (role: ChatMessage["role"], text: string): ChatMessage => ({
  id: text,
  role,
  createdAt: 1,
  segments: [
    { kind: "thinking", text: "secret thought" },
    { kind: "text", text },
  ],
})

test("the model sees the draft, and of the conversation only what it is given", async () => {
  const { log, requests } = fakeModel([{ text: " Better. " }, { text: "Better." }])
  assert.equal(await improvePrompt({ text: "do it" }, never), "Better.")
  assert.equal(log[0]?.[1], "user: <draft>\ndo it\n</draft>")
  assert.isEmpty(requests[0]?.tools ?? [])
  const messages = Array.from({ length: 8 }, (_, index) => said(index % 2 ? "assistant" : "user", `turn ${index}`))
  await improvePrompt({ text: "and now?", messages }, never)
  assert.match(log[1]?.[1] ?? "", /^user: <conversation>\nUser: turn 2\n\n.*Assistant: turn 7\n<\/conversation>/s)
  assert.notInclude(log[1]?.[1], "secret thought")
})

test("in the working folder it may only read, and never leaves it", async () => {
  const called: string[] = []
  const names = ["read_file", "list_dir", "grep", "write_file", "run_shell"]
  const { requests } = fakeModel(
    [
      {
        calls: [
          ["read_file", { path: "src/a.ts" }],
          ["read_file", { path: "../secret" }],
          ["write_file", { path: "src/a.ts", content: "" }],
          ["run_tools", { code: "write_file({ path: 'x' })" }],
        ],
      },
      { text: "Better." },
    ],
    {
      toolSchemas: async () => names.map((name) => toolSchema(name, "", { path: text() })),
      invokeTool: async (name, args) => {
        called.push(`${name} ${args?.path}`)
        return { ok: true, result: "text" }
      },
    },
  )
  assert.equal(await improvePrompt({ text: "do it", folder: "/work" }, never), "Better.")
  assert.deepEqual(called, ["read_file src/a.ts"])
  assert.sameMembers(requests[0]?.tools?.map((tool) => tool.function.name) ?? [], ["read_file", "list_dir", "grep"])
})

test("a stopped rewrite gives nothing, not even the part that has arrived", async () => {
  const stop = new AbortController()
  fakeModel([{ never: true, during: () => stop.abort() }])
  const failure = await improvePrompt({ text: "do it" }, stop.signal).catch((error: Error) => error.name)
  assert.equal(failure, "AbortError")
})
