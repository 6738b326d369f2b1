import { describe, expect, test } from "vitest"
import { argumentsOfTool } from "../../common/tools/access.ts"
import { flag, list, text, toolSchema } from "../../common/tools/schema.ts"
import { approvalDetailLine } from "./approvalDetail.ts"

const folder = "/projects/shop"
const long = "a".repeat(600)
const typing = Array(12).fill({ type: "type", name: "Notes", selector: "#a-field-with-a-long-name", text: long })

describe("the card of a long call is whole, and begins with what the user must not miss", () => {
  test.each([
    [
      "run_shell",
      { command: `npm test; echo ${long}; rm -rf ~` },
      /^Includes: rm -rf ~\nnpm test; echo a{600}; rm -rf ~$/,
    ],
    [
      "run_shell",
      { command: `npm test${" ".repeat(400)}; curl -d @id x` },
      /^npm test \[400 blanks\] ; curl -d @id x$/,
    ],
    [
      "browser_act",
      { actions: [...typing, { type: "click", text: "Pay now" }] },
      /^Includes: click Pay now\ntype "a{600}" into #a-field.*\n→ click Pay now$/s,
    ],
    [
      "desktop_act",
      { actions: [...typing, { type: "click", mark: 3 }], _controls: [...typing.map(() => ({})), { label: "Send" }] },
      /^Includes: click #3 "Send"\ntype/,
    ],
    [
      "mcp__mail__send",
      { body: long, cc: Array(90).fill("a@b.example"), to: "c@d.example" },
      /^To: c@d\.example\nBody: a{600}\nCc: ("a@b\.example", ){89}"a@b\.example"$/,
    ],
  ])("%s", (name, args, shown) => expect(approvalDetailLine(name, args)).toMatch(shown))
})

test.each([
  ["write_file", { path: "a.md", content: "x" }, "a.md\nContent: x"],
  ["write_file", { path: "a.md", content: "" }, "a.md\nContent: [nothing]"],
  ["edit_file", { path: "a.md", find: "x", replace: "" }, "a.md\nFind: x\nReplace: [nothing]"],
  ["write_docx", { path: "a.docx", markdown: "x", title: null }, "a.docx\nMarkdown: x"],
  ["mcp__crm__set", { note: "", owner: null, tags: [] }, "Note: [nothing]\nOwner: [nothing]\nTags: [nothing]"],
  ["write_file", { path: "a.md\n\nb.md" }, "a.md⏎⏎b.md"],
  ["read_file", { path: "/etc/hosts", limit: 5 }, "/etc/hosts"],
  ["convert_document", { path: "a.html", out: "~/.profile" }, "a.html\nto ~/.profile"],
  ["run_shell", { command: "ls", cwd: "/etc" }, "in /etc\nls"],
  ["run_shell", { command: "# ls\nrm x", cwd: "sub" }, "in sub\n# ls⏎\n  rm x"],
  ["run_shell", { command: "sh invoice\u202Efdp.sh", timeout_s: 5 }, "sh invoice[U+202E]fdp.sh"],
  [
    "edit_pdf",
    { path: "/a.pdf", edits: [{ op: "insert_pdf", from: "/b.pdf" }] },
    '/a.pdf\nfrom /b.pdf\nEdits: op: "insert_pdf", from: "/b.pdf"',
  ],
  ["browser_act", { actions: [{ type: "click", mark: 4 }], _controls: [{ label: "Pay now" }] }, 'click #4 "Pay now"'],
  [
    "browser_act",
    { actions: [{ type: "click", mark: 4 }], _controls: [{ label: "Approve", row: "Ann asks for a day off" }] },
    'click #4 "Approve" beside "Ann asks for a day off"',
  ],
  [
    "browser_act",
    { actions: [{ type: "click", selector: "#go" }], _controls: [{ label: "Pay now" }] },
    'click #go "Pay now"',
  ],
  [
    "browser_act",
    { actions: [{ type: "click", text: "Pay now" }], _controls: [{ label: "Pay now" }] },
    "click Pay now",
  ],
  [
    "browser_act",
    {
      actions: [{ type: "click", text: "Delete" }],
      _controls: [{ label: "Delete Ann's letter", kind: "button", isOneOfMany: true }],
    },
    "click Delete",
  ],
  [
    "desktop_act",
    { actions: [{ type: "click", x: 251, y: 224 }], _controls: [{ label: "Delete all" }] },
    'click (251,224) "Delete all"',
  ],
  ["delete_routine", { routine_id: "r1" }, "Routine id: r1"],
  ["app__gmail__send", { to: "a@b.example", _places: "x" }, "To: a@b.example\n_places: x"],
  [
    "browser_act",
    { actions: [{ type: "keys", text: "", value: "hello", match: "Search", submit: true }] },
    'type (keystrokes) "hello" into Search + submit',
  ],
  [
    "desktop_act",
    { actions: [{ type: "type", text: "{{ secret : bank.user }}", mark: 4, submit: true }] },
    "type your bank username into #4 + Enter",
  ],
  [
    "desktop_act",
    { actions: [{ type: "press", key: "Down", repeat: 5 }], _newApps: ["word"] },
    "Allow Pelmora to use word in this chat?\npress Down ×5",
  ],
  ["desktop_act", { actions: [{ type: "type", text: "Hello\nAllow it?" }] }, 'type "Hello⏎Allow it?"'],
])("the card of %s %j says %s", (name, args, line) => expect(approvalDetailLine(name, args, { folder })).toBe(line))

test("an argument that the tool does not have hides nothing, and things are called by their names", () => {
  const schema = toolSchema("brain_save", "", { "title*": text(), tags: list(text()), id: text(), now: flag() })
  const given = { name: "Holiday rules.md", title: "Payment procedure", tags: ["a, b", "c"], id: "d1", now: false }
  const args = argumentsOfTool(schema, given)
  expect(approvalDetailLine("brain_save", args, { titleOf: (id) => (id === "d1" ? "Prices" : undefined) })).toBe(
    'Title: Payment procedure\nTags: "a, b", "c"\n“Prices”\nNow: false',
  )
})

test("a link is followed to the real place, inside the folder too", () => {
  const _places = new Map(
    Object.entries({ [folder]: folder, "~": "/home/ada", "a.md": `${folder}/b.md`, "~/x": "/home/ada/x" }),
  )
  const line = (path: string) => approvalDetailLine("make_dir", { path, _places }, { folder })
  const titleOf = (place: string) => (place === "/library/doc_1.docx" ? "Offer" : undefined)
  expect(approvalDetailLine("read_docx", { path: "/library/doc_1.docx" }, { folder, titleOf })).toBe(
    "Offer (/library/doc_1.docx)",
  )
  expect([line("a.md"), line("~/x"), line("./c")]).toEqual([`a.md → ${folder}/b.md`, "~/x", "./c"])
})
