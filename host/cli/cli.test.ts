import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { DeckItem } from "../../common/records/terminals.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import { register } from "./index.ts"

test("saved prompts keep their place and say when they could not be saved", async () => {
  using fake = createFakeHost()
  register(fake.host)
  const save = (item: object) => fake.request("deck.save", item) as Promise<{ ok: boolean; item: DeckItem }>
  const items = async () => ((await fake.request("deck.list")) as { items: DeckItem[] }).items
  assert.deepEqual(await fake.request("deck.save", { text: " " }), { ok: false, error: "Deck items need text." })
  const { item: first } = await save({ text: "One", kind: "Command" })
  await save({ text: "Two", kind: "command", label: "x".repeat(90) })
  const changed = await save({ id: first.id, text: "One!" })
  assert.match(first.id, /^[a-z0-9]{8}$/)
  assert.equal(changed.item.createdAt, first.createdAt)
  assert.deepEqual(
    (await items()).map(({ text, kind, label }) => [text, kind, label.length]),
    [
      ["Two", "command", 80],
      ["One!", "prompt", 8],
    ],
  )
  assert.deepEqual(await fake.request("deck.remove", first.id), { ok: true })
  assert.lengthOf(fake.pushed, 4)

  rmSync(fake.userData, { recursive: true, force: true })
  writeFileSync(fake.userData, "no folder")
  assert.isFalse((await save({ text: "Lost" })).ok)
})

const bundles = [
  ["with frontmatter", "\uFEFF---\r\ntype: index\r\n---\r\n\r\n# Tools\r\n---\r\nmore", "# Tools\r\n---\r\nmore"],
  ["without", "# Tools\n", "# Tools"],
  ["with an open block", "---\ntype: index\n---", "---\ntype: index\n---"],
] as const

for (const [name, text, index] of bundles) {
  test(`the catalogue of abilities is read ${name}`, async () => {
    using fake = createFakeHost()
    register(fake.host)
    assert.deepEqual(await fake.request("capabilities"), { index: "", dir: "" })
    const dir = join(fake.host.shell.paths.resources(), "qbf-capabilities")
    mkdirSync(dir, { recursive: true })
    writeFileSync(join(dir, "index.md"), text)
    assert.deepEqual(await fake.request("capabilities"), { index, dir })
  })
}
