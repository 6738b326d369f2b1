import { readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { Workflow } from "../../common/records/automation.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import { register } from "./index.ts"

test("workflows are kept whole, one file each", async () => {
  using fake = createFakeHost()
  register(fake.host)
  const folder = join(fake.userData, "workflows")
  const list = () => fake.request("workflows.list") as Promise<Workflow[]>
  assert.isEmpty(await list())
  writeFileSync(join(folder, "broken.json"), "{")
  writeFileSync(join(folder, "other.json"), '{"id": "other"}')
  writeFileSync(join(folder, "edited.json"), '{"id": "edited", "name": "By hand", "steps": [null]}')

  const workflow = { id: "wf a/b", name: "Report", steps: [], whenToUse: "on Mondays" }
  assert.deepEqual(await fake.request("workflows.save", workflow), { ok: true })
  assert.deepEqual(await list(), [workflow])
  assert.include(readdirSync(folder), "wf_a_b.json")
  const { whenToUse: _, ...shorter } = workflow
  await fake.request("workflows.save", shorter)
  assert.deepEqual(await list(), [shorter])
  assert.deepEqual(await fake.request("workflows.save", { steps: [] }), {
    ok: false,
    error: "workflow is missing an id",
  })
  assert.isTrue(await fake.request("workflows.delete", "wf a/b"))
  assert.isTrue(await fake.request("workflows.delete", "wf a/b"))
  assert.isEmpty(await list())
  // Each window reads them again.
  assert.deepEqual(fake.pushed, Array(4).fill(["workflows.onChanged"]))
})
