import { assert, test } from "vitest"
import { asDescribed, readArguments } from "./arguments.ts"
import { choice, flag, list, number, record, text, textOrEmpty, toolSchema } from "./schema.ts"

const step = record({ type: choice(["llm", "sub_agent"]), title: text() })
const fields = {
  mode: choice(["auto", "bypass"]),
  steps: list(step),
  paths: list(text()),
  days: list(number()),
  modes: list(choice(["auto", "bypass"])),
  hour: number(),
  isOn: flag(),
  note: textOrEmpty(),
}

test.each([
  [{ mode: "Bypass " }, { mode: "bypass" }],
  [
    { steps: [{ type: "LLM", title: "LLM" }, { type: "Sub-agent" }, { type: "prompt" }] },
    { steps: [{ type: "llm", title: "LLM" }, { type: "sub_agent" }, { type: "prompt" }] },
  ],
  [
    { steps: '[{"type":"LLM"}]', days: "[1, 3]" },
    { steps: [{ type: "llm" }], days: [1, 3] },
  ],
  [
    { days: "1, 3", modes: "auto, Bypass" },
    { days: ["1", " 3"], modes: ["auto", "bypass"] },
  ],
  [
    { paths: "a b.txt", days: 2 },
    { paths: ["a b.txt"], days: ["2"] },
  ],
  [
    { note: "[1, 2]", more: "Auto", paths: ["[1]"] },
    { note: "[1, 2]", more: "Auto", paths: ["[1]"] },
  ],
  [
    { paths: "a.txt, b.txt", steps: { title: "One" } },
    { paths: "a.txt, b.txt", steps: { title: "One" } },
  ],
])("%j is understood as %j", (given, meant) => {
  assert.deepEqual(asDescribed(record(fields), given), meant)
})

test("an empty text is as left out unless it can be meant, and what cannot be understood is refused by name", () => {
  const read = (args: object) => readArguments(toolSchema("try", "", fields), args as never)
  assert.deepEqual(read({ mode: "", steps: "", days: "", hour: "", isOn: "", note: "" }), { note: "" })
  assert.deepEqual(read({ hour: "8", isOn: "True", days: "1, 3" }), { hour: 8, isOn: true, days: [1, 3] })
  for (const [args, told] of [
    [{ paths: "a.txt, b.txt" }, "try needs `paths` as a list."],
    [{ steps: "Write" }, "try needs `steps` as a list."],
    [{ isOn: "perhaps" }, "try needs `isOn` as true or false."],
  ] as const)
    assert.throws(() => read(args), told)
})
