import { assert, test } from "vitest"
import { shownChanges } from "./shownChanges.ts"

const clause = "Whatever the parties have agreed on applies to all deliveries. ".repeat(9)
const list = (count: number) => Array.from({ length: count }, (_, n) => `Entry ${n}`)
const cases: readonly [name: string, before: string, after: string, shown: string][] = [
  ["short lines stand whole", "a\nb\nc", "a\nB\nc\nd", "- b\n+ B\n+ d"],
  [
    "of a long paragraph the words that differ are seen",
    `${clause}The limit is 150.000 €.`,
    `${clause}The limit is 200.000 €.`,
    `- …${clause.slice(-47)}The limit is 150.000 €.\n+ …${clause.slice(-47)}The limit is 200.000 €.`,
  ],
  [
    "a long list names no line that nobody has changed",
    list(2_500).join("\n"),
    ["new", ...list(2_500), "last"].join("\n").replace("Entry 3\n", "Entry three\n"),
    "More than can be listed here.",
  ],
]
for (const [name, before, after, shown] of cases) test(name, () => assert.equal(shownChanges(before, after), shown))
