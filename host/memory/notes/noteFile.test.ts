import { assert, test } from "vitest"
import { editNoteText } from "./editNote.ts"
import { buildNote, type NoteFields, serializeNote } from "./noteRecord.ts"

const times = { created: Date.parse("2026-01-01T00:00Z"), modified: Date.parse("2026-02-01T00:00Z") }
const read = (text: string) => buildNote("Note", text, times)
const header = (...lines: string[]) => ["---", ...lines, "---", "Body"].join("\n")

const headers: readonly [name: string, text: string, fields: Partial<ReturnType<typeof read>>][] = [
  ["no header", "# Title\r\n\r\nText\r\n\r\n", { type: "fact", scope: "global", content: "# Title\n\nText" }],
  ["file times without dates", "x", { created: times.created, updated: times.modified }],
  ["a byte-order mark", `\uFEFF${header("type: metric")}`, { type: "metric", content: "Body" }],
  ["types in exact letters only", header("type: Fact"), { type: "fact" }],
  ["a single tag", header("tags: research"), { tags: ["research"] }],
  ["tags as dashes", header("tags:", "  - a", "", "# two", "- 'b, c'"), { tags: ["a", "b, c"], rawExtra: ["# two"] }],
  ["tags without brackets", header("tags: a, b # mine"), { tags: ["a", "b"] }],
  ["tags with a comment", header("tags: [a, b] # mine [c]"), { tags: ["a", "b"] }],
  ["tags under a comment", header("tags: # mine", "  - a"), { tags: ["a"] }],
  ["a key in quotes", header('"tags": [a]'), { tags: ["a"], rawExtra: [] }],
  ["no tags", header("tags: null", "scope: ~"), { tags: [], scope: "global" }],
  [
    "tags that look like values",
    header('tags: [2024, true, it\'s, "a, b"]'),
    { tags: ["2024", "true", "it's", "a, b"] },
  ],
  ["a quoted flag", header('pinned: "true"'), { pinned: true }],
  ["no flag", header("pinned: yes"), { pinned: false }],
  ["a comment after a value", header("scope: acme # client"), { scope: "acme" }],
  ["a sign in quotes", header('scope: "acme # client"'), { scope: "acme # client" }],
  ["an open quote", header('scope: "acme'), { scope: '"acme' }],
  [
    "dates",
    header("created: 2025-03-04", "updated: soon"),
    { created: Date.parse("2025-03-04"), updated: times.modified },
  ],
  ["nested lines of other keys", header("plugin:", "  type: metric", "- x", "type: dataset"), { type: "dataset" }],
  ["two adjacent fences", "---\n---\ntype: metric\n---\nBody", { type: "metric", content: "Body" }],
]

test.each(headers)("a note is read with %s", (_name, text, fields) => {
  assert.deepInclude(read(text), fields)
})

test("every line of the user's own survives a save, and the known values read back", () => {
  const own = ["aliases:", "  - Churn", "", "  # why", "  - Loss", "cssclass: wide # not ours", "rubbish", "", "more"]
  const text = header("tags: [a, '#b']", ...own, "scopeName: 'Acme: \"North\"'", "pinned: true")
  const first = serializeNote(read(text))
  assert.equal(
    first,
    [
      "---",
      "type: fact",
      "scope: global",
      'scopeName: "Acme: \\"North\\""',
      'tags: [a, "#b"]',
      "created: 2026-01-01T00:00:00.000Z",
      "updated: 2026-02-01T00:00:00.000Z",
      "pinned: true",
      ...own,
      "---",
      "Body\n",
    ].join("\n"),
  )
  assert.equal(serializeNote(read(first)), first)
})

const edits: readonly [name: string, text: string, change: Partial<NoteFields>, edited: string][] = [
  ["nothing", "---\ntype: idea\n---\n\n\nBody\n\n", {}, "---\ntype: idea\n---\n\n\nBody\n\n"],
  [
    "the kind",
    "---\ntype: idea # mine\nx: 1\n---\nBody",
    { type: "metric" },
    "---\ntype: metric # mine\nx: 1\n---\nBody",
  ],
  ["tags without brackets", "---\ntags: a, b\n---\nBody", { tags: ["a", "b", "c"] }, "---\ntags: [a, b, c]\n---\nBody"],
  [
    "the time, where there is one",
    "---\nupdated: 2025-01-01\n---\nBody",
    { updated: times.modified },
    "---\nupdated: 2026-02-01T00:00:00.000Z\n---\nBody",
  ],
  ["tags in lines", "---\r\ntags:\r\n  - a\r\n---\r\nBody", { tags: ["b"] }, "---\r\ntags: [b]\r\n---\r\nBody"],
  ["the last tag", "---\ntags: [a]\n---\nBody", { tags: [] }, "Body"],
  ["a file without a header", "Body\r\n", { pinned: true }, "---\r\npinned: true\r\n---\r\nBody\r\n"],
  ["lines of a text", "\na\r\nb\nc\r\nd\n\n", { content: "a\nb\nx\ny\nd" }, "\na\r\nb\nx\r\ny\r\nd\n\n"],
  ["the first text", "---\nx: 1\n---", { content: "a" }, "---\nx: 1\n---\na\n"],
  [
    "a name that another program uses",
    "---\nsource:\n  url: x\n---\nBody",
    { sourceChatId: "c1", content: "New" },
    "---\nsource:\n  url: x\n---\nNew",
  ],
]

test.each(edits)("an edit changes only what it is about: %s", (_name, text, change, edited) => {
  assert.equal(editNoteText(text, { ...read(text), ...change }), edited)
})

const values = [
  "a, b",
  "-x",
  "# x",
  "item#2",
  "42",
  "true",
  "null",
  " x ",
  "x #y",
  "it's",
  'say "x"',
  "a\\b",
  "[x]",
  "x: y",
  "*x",
]

test("values read back as they were written", () => {
  const note = { ...read("x"), tags: values.map((value) => value.trim()), scopeName: "a\\n" }
  const again = read(serializeNote(note))
  assert.deepEqual(again.tags, note.tags)
  assert.equal(again.scopeName, note.scopeName)
  assert.include(serializeNote(note), " item#2,")
})
