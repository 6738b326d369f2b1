import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { register } from "./index.ts"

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
