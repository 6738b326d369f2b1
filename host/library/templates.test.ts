import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import type { DashboardTemplate } from "../../common/records/library.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import type { Dialogs } from "../shell/shell.ts"
import { registerTemplates } from "./templates.ts"

test("templates lie in the working folder of a turn, and leave the user's files there alone", async () => {
  let picked: string[] = []
  using fake = createFakeHost({ dialogs: { openFiles: async () => picked } as Partial<Dialogs> as Dialogs })
  registerTemplates(fake.host)
  const work = join(fake.userData, "work")
  mkdirSync(work, { recursive: true })
  const inWork = (name: string) => join(work, name)
  const textOf = (name: string) => readFileSync(inWork(name), "utf8")
  const stage = (...ids: string[]) => fake.request("templates.stage", ids, work)

  assert.deepEqual(await fake.request("templates.add"), { ok: false, added: [] })
  picked = ["dark.HTM", "light.html"].map((name) => join(fake.userData, name))
  for (const file of picked) writeFileSync(file, `<p>${file.endsWith("M") ? "dark" : "light"}`)
  const { added } = (await fake.request("templates.add")) as { added: DashboardTemplate[] }
  const [dark, light] = added.map(({ id }) => id) as [string, string]
  assert.match(added[0]!.file, /^tpl_\w+\.HTM$/)
  assert.deepEqual(await fake.request("templates.list"), added.toReversed())
  assert.equal(await fake.request("templates.read", light), "<p>light")

  writeFileSync(inWork("light.html"), "mine")
  assert.deepEqual(await stage(dark, light), { ok: true, staged: ["dashboard-template.html"] })
  assert.equal(textOf("light.html"), "mine")
  await stage(light)
  assert.equal(textOf("dashboard-template.html"), "<p>light")
  await stage()
  assert.isFalse(existsSync(inWork("dashboard-template.html")))
  writeFileSync(inWork("dashboard-template.html"), "mine")
  assert.deepEqual(await stage(), { ok: true, staged: [] })
  assert.equal(textOf("dashboard-template.html"), "mine")
  assert.deepEqual(await fake.request("templates.stage", [dark], ""), { ok: false, staged: [] })

  assert.isTrue(await fake.request("templates.delete", dark))
  assert.isNull(await fake.request("templates.read", dark))
  assert.deepEqual(fake.pushed, [["onTemplatesChanged"], ["onTemplatesChanged"]])
})
