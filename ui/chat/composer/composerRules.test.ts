import { assert, test } from "vitest"
import { CLI_ENGINES } from "../../models/engines.ts"
import { appSlashCommands } from "../../state/appSlashCommands.ts"
import { builtinSkills } from "../../state/builtinSkills.ts"
import { buildSendOptions } from "./buildSendOptions.ts"
import { mentionRows } from "./mentionRows.ts"
import { menuToken } from "./menuToken.ts"
import { slashRows } from "./slashRows.ts"

// The bar is the caret.
const tokens = [
  ["a slash command is being typed", "/com|", { menu: "slash", query: "com", rest: "", start: 0 }],
  ["its menu opens with the slash", "/| hello", { menu: "slash", query: "", rest: "hello", start: 0 }],
  ["a slash later is a path", "see /etc|", null],
  ["the second word of a command is an argument", "/compact no|", null],
  ["an app is being mentioned", "ask @goo| now", { menu: "mention", query: "goo", rest: "ask now", start: 4 }],
  ["the caret may stand inside the word", "@g|oo", { menu: "mention", query: "goo", rest: "", start: 0 }],
  ["an address is no mention", "ada@exa|", null],
  ["the caret stands before it", "|@goo", null],
  ["a mention on its own line", "one\n@|", { menu: "mention", query: "", rest: "one\n", start: 4 }],
  ["a long word asks for nothing", `@${"a".repeat(80)}|`, null],
] as const

for (const [name, marked, expected] of tokens) {
  test(`menus: ${name}`, () => {
    assert.deepEqual(menuToken(marked.replace("|", ""), marked.indexOf("|")), expected)
  })
}

test("the slash menu finds commands and playbooks by the words of their names", () => {
  const sources = { engine: undefined, appCommands: appSlashCommands, playbooks: builtinSkills }
  const names = (query: string) => slashRows(query, sources).map(({ name }) => name)
  assert.deepEqual(names("co"), ["/compact", "/context", "/cost"])
  assert.deepEqual(names("play"), ["/new-playbook"])
  assert.deepEqual(names("dash"), ["/data-dashboard"])
  assert.isEmpty(names("compact"), "typed in full, Enter sends it")
  const essays = { ...builtinSkills[0]!, id: "user.essays", name: "Aufsätze korrigieren", slug: "aufs-tze-korrigieren" }
  const found = (query: string) => slashRows(query, { ...sources, playbooks: [essays] }).map(({ name }) => name)
  for (const query of ["aufsä", "Korr", "aufs-"]) assert.deepEqual(found(query), ["/aufs-tze-korrigieren"])
  const [context] = slashRows("", { ...sources, engine: CLI_ENGINES.claude })
  assert.include(context, { name: "/context", category: "Claude" })
  const [model] = slashRows("mod", { ...sources, engine: CLI_ENGINES.claude })
  assert.equal(model?.description, "Switch model · terminal only")
})

test("the mention menu lists recent folders, then connected apps, then the others", () => {
  const folders = [..."abcdefg"].map((label, lastUsed) => ({ id: label, label, path: `/projects/${label}`, lastUsed }))
  const rows = mentionRows("", folders, { slack: true })
  const label = (row: (typeof rows)[number] | undefined) => (row && "mention" in row ? row.mention.label : row?.kind)
  assert.deepEqual(rows.slice(0, 8).map(label), ["g", "f", "e", "d", "c", "chooseFolder", "Slack", "Gmail"])
  assert.deepEqual(mentionRows("/projects/a", folders, {}).map(label), ["a"])
})

test("what is called just as was typed stands first, where Enter takes it", () => {
  const playbook = (name: string) => {
    const slug = name.toLowerCase().replaceAll(" ", "-")
    return { ...builtinSkills[0]!, id: `user.${slug}`, slug, name }
  }
  const playbooks = ["Invoice reminder", "Invoice", "Context"].map(playbook)
  const names = (query: string) =>
    slashRows(query, { engine: undefined, appCommands: appSlashCommands, playbooks }).map(({ name }) => name)
  assert.deepEqual(names("invoice"), ["/invoice", "/invoice-reminder"])
  assert.deepEqual(names("inv"), ["/invoice-reminder", "/invoice"])
  const folders = ["Taxes", "Taxes 2025"].map((label, lastUsed) => ({ id: label, label, path: `/${label}`, lastUsed }))
  const [first, , ...others] = mentionRows("taxes", folders, {})
  assert.deepInclude(first, { mention: { kind: "folder", ref: "/Taxes", label: "Taxes" } })
  assert.isEmpty(others)
})

test("a message takes along only what there is", () => {
  const nothing = { attachments: [], mentions: [], quote: undefined, mark: undefined }
  assert.deepEqual(buildSendOptions(nothing), {})
  const mark = { docId: "d", seconds: 67.4, frame: 0 }
  assert.deepEqual(buildSendOptions({ ...nothing, quote: "So be it.", mark }), {
    context: [
      { label: "Replying to excerpt", text: "So be it.", quote: true },
      { label: "1:07", text: "Playhead at 1:07 (frame 0).", mark },
    ],
  })
})
