import { assert, test } from "vitest"
import { withKnownWords } from "./arguments.ts"
import { choice, list, record, text } from "./schema.ts"

test("the words that a tool knows are understood in any capitals, and nothing else is changed", () => {
  const step = record({ type: choice(["llm", "subagent"]), title: text() })
  const schema = record({ mode: choice(["auto", "bypass"]), steps: list(step) })
  const given = { mode: "Bypass ", steps: [{ type: "LLM", title: "LLM" }, { type: "prompt" }], more: "Auto" }
  assert.deepEqual(withKnownWords(schema, given), {
    mode: "bypass",
    steps: [{ type: "llm", title: "LLM" }, { type: "prompt" }],
    more: "Auto",
  })
})
