import { rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { LibraryEntry } from "../../common/records/library.ts"
import type { MemoryNote } from "../../common/records/memory.ts"
import type { DeckItem } from "../../common/records/terminals.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import { createAgentDeck, deckPromptName } from "./agentDeck.ts"
import { createDeck } from "./deck.ts"

test("saved prompts keep their place and say when they could not be saved", () => {
  using fake = createFakeHost()
  const { save, remove, items } = createDeck(fake.host)
  const saved = (item: Partial<DeckItem>) => (save(item) as { item: DeckItem }).item
  assert.deepEqual(save({ text: " " }), { ok: false, error: "Deck items need text." })
  const first = saved({ text: "One", kind: "Command" as "command" })
  saved({ text: "Two", kind: "command", label: "x".repeat(90) })
  const changed = saved({ id: first.id, text: "One!" })
  assert.match(first.id, /^[a-z0-9]{8}$/)
  assert.equal(changed.createdAt, first.createdAt)
  assert.deepEqual(
    items().map(({ text, kind, label }) => [text, kind, label.length]),
    [
      ["Two", "command", 80],
      ["One!", "prompt", 8],
    ],
  )
  assert.deepEqual(remove(first.id), { ok: true })
  assert.lengthOf(fake.pushed, 4)

  rmSync(fake.userData, { recursive: true, force: true })
  writeFileSync(fake.userData, "no folder")
  assert.isFalse(save({ text: "Lost" }).ok)
})

const names = [
  ["Ship it!", "my_ship_it"],
  ["!!!", "my_k3x9"],
  ["x".repeat(60), `my_${"x".repeat(40)}`],
] as const

for (const [label, name] of names) {
  test(`the prompt ${label} is offered as ${name}`, () => assert.equal(deckPromptName({ id: "k3x9", label }), name))
}

const item = (fields: Partial<DeckItem>) => ({ id: "i", label: "", text: "", kind: "prompt", ...fields }) as DeckItem
const entry = (id: string, kind: LibraryEntry["kind"]) =>
  ({ id, kind, title: "", description: "Sales", bytes: 300_000 }) as LibraryEntry

test("agents are offered the application's prompts and texts, then the user's", async () => {
  using fake = createFakeHost()
  const folder = join(fake.userData, "..")
  writeFileSync(join(folder, "page"), `key-123${"x".repeat(300_000)}`)
  const documents = [entry("page", "html"), entry("gone", "markdown"), entry("film", "video")]
  const deck = createAgentDeck({
    items: () => [
      item({ label: "Review", text: "Review {{args}} carefully" }),
      item({ label: "Long", text: "y".repeat(150) }),
      item({ label: "Start", text: "npm start", kind: "command" }),
    ],
    library: () => ({
      list: () => documents,
      find: (id) => documents.find((one) => one.id === id),
      fileOf: (one) => (one ? join(folder, one.id) : null),
    }),
    notes: async () => [
      { name: "Ada", type: "entity", scope: "global", excerpt: "Likes key-123" } as MemoryNote,
      { name: "Net", scope: "p1", excerpt: "" } as MemoryNote,
    ],
    hideKeys: (text) => text.replaceAll("key-123", "{{env:KEY}}"),
  })
  const textOf = (name: string, args = {}) => deck.prompt(name, args)?.messages[0].content.text
  assert.deepEqual(
    deck.prompts().map(({ name }) => name),
    ["prime", "remember", "to_library", "research", "ship_check", "my_review", "my_long"],
  )
  assert.equal(deck.prompts().at(-1)!.description, `${"y".repeat(97)}…`)
  assert.equal(textOf("my_review", { args: " the $& diff " }), "Review the $& diff carefully")
  assert.equal(textOf("my_long", { args: "quick" }), `${"y".repeat(150)}\n\nquick`)
  assert.include(textOf("research", { question: "Why?" }), "Research this: Why?")
  assert.isUndefined(textOf("my_start"))

  const uris = deck.resources().map(({ uri }) => uri)
  assert.deepEqual(uris, ["pmr://context/terminal", "pmr://memory/index", "pmr://library/page", "pmr://library/gone"])
  const read = async (uri: string) => (await deck.resource(uri))?.text
  assert.match((await read(uris[0]!)) ?? "", /^# Agents in a terminal/)
  assert.equal(
    await read(uris[1]!),
    "# Memory vault\n\n- **Ada** (entity, global) — Likes {{env:KEY}}\n- **Net** (note, project)",
  )
  assert.match((await read(uris[2]!)) ?? "", /^\{\{env:KEY\}\}x{204789}\n\n…\[truncated: document is 300000 bytes\]$/)
  for (const uri of [uris[3]!, "pmr://library/film", "pmr://library/", "file:///etc/passwd"]) {
    assert.isUndefined(await read(uri))
  }
})
