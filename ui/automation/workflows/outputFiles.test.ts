import { assert, test } from "vitest"
import { withFreeFiles } from "./outputFiles.ts"

test("a copied workflow writes files of its own, and its instructions name them", () => {
  const steps = [
    { id: "1", type: "subagent", title: "Look", outputFile: "_research/digest.md" },
    {
      id: "2",
      type: "llm",
      title: "Write",
      outputFile: "a.md",
      instructions: "Read “_research/digest.md”, not data.md.",
    },
    { id: "3", type: "llm", title: "Say", instructions: "Sum up ./a.md and 調査a.mdを読んで, not x/a.md or a.md.bak." },
  ] as const
  const copy = withFreeFiles(steps, ["_research/digest.md", "A.md", undefined])
  assert.deepEqual(
    copy.map(({ outputFile, instructions }) => [outputFile, instructions]),
    [
      ["_research/digest-2.md", undefined],
      ["a-2.md", "Read “_research/digest-2.md”, not data.md."],
      [undefined, "Sum up ./a-2.md and 調査a-2.mdを読んで, not x/a.md or a.md.bak."],
    ],
  )
})
