import { assert, test } from "vitest"
import { parseInspectorMessage } from "./parseInspectorMessage.ts"

const rect = { x: 1, y: "2", w: null, h: "x" }
const cases: readonly [name: string, data: unknown, message: unknown][] = [
  ["other messages are none", { pmr: "other", type: "dismiss" }, null],
  ["unknown types are none", { pmr: "inspect", type: "marks" }, null],
  ["a dismissal holds nothing else", { pmr: "inspect", type: "dismiss", y: 1 }, { type: "dismiss" }],
  ["a place without a number is the top", { pmr: "inspect", type: "scroll", y: "a" }, { type: "scroll", y: 0 }],
  [
    "a section without a name is a section",
    { pmr: "inspect", type: "hover", path: "p" },
    { type: "hover", path: "p", label: "section" },
  ],
  [
    "no section has no name",
    { pmr: "inspect", type: "hover", path: "", label: "a" },
    { type: "hover", path: null, label: null },
  ],
  ["a pick needs its box", { pmr: "inspect", type: "pick", html: "<p>" }, null],
  [
    "a pick's box holds numbers, and its text has an end",
    { pmr: "inspect", type: "pick", rect, html: "a".repeat(20_000) },
    { type: "pick", rect: { x: 1, y: 2, w: 0, h: 0 }, path: "", label: "section", html: "a".repeat(18_000) },
  ],
]
for (const [name, data, message] of cases) test(name, () => assert.deepEqual(parseInspectorMessage(data), message))
