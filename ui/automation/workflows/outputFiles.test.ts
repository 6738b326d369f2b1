import { assert, test } from "vitest"
import { withFreeFiles } from "./outputFiles.ts"

test("a copied workflow says what the first one says, and its teams write reports of their own", () => {
  const steps = [
    { id: "1", type: "subagent", title: "Look", outputFile: "_research/digest.md" },
    { id: "2", type: "subagent", title: "Ask", outputFile: "_wf/ask.md" },
    { id: "3", type: "llm", title: "Write", outputFile: "README.md", instructions: "Bring README.md up to date." },
    { id: "4", type: "llm", title: "Say", instructions: "Sum up _wf/ask.md." },
  ] as const
  const [look, ...others] = withFreeFiles(steps, ["_research/digest.md", "_wf/ask.md", "readme.md", undefined])
  assert.deepEqual(look, { ...steps[0], outputFile: "_research/digest-2.md" })
  assert.deepEqual(others, steps.slice(1))
})
