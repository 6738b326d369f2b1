import { existsSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, test } from "vitest"
import type { Playbook } from "../../../common/records/automation.ts"
import { createFakeHost } from "../../../test/fakeHost.ts"
import { register } from "../index.ts"
import { prettify, slugifyPlaybook } from "./names.ts"
import { buildPlaybookMarkdown, firstSentence, parsePlaybook } from "./playbookText.ts"

const slugs = [
  ["  Quarterly Report: Q3!  ", "quarterly-report-q3"],
  ["!!!", "playbook"],
  [undefined, "playbook"],
  ["a".repeat(60), "a".repeat(48)],
] as const

for (const [name, slug] of slugs)
  test(`"${name}" is stored as ${slug}`, () => assert.equal(slugifyPlaybook(name), slug))

test("file names become titles", () => {
  assert.equal(prettify("weekly_status-report.MD"), "Weekly Status Report")
  assert.equal(prettify("release-notes_2024"), "Release Notes 2024")
})

test("a playbook is read as it was written", () => {
  const written = {
    name: '"Best" plan: new',
    description: "One\r\nline",
    icon: "BookMarked",
    body: "# Plan\n\nDo it.\n",
  }
  const { fields, body } = parsePlaybook(buildPlaybookMarkdown(written).replaceAll("\n", "\r\n"))
  assert.deepEqual(fields, { name: '"Best" plan: new', description: "One line", icon: "BookMarked" })
  assert.equal(body, "# Plan\r\n\r\nDo it.")
  assert.equal(firstSentence(body), "Do it.")
  assert.deepEqual(parsePlaybook("---\nno end"), { fields: {}, body: "---\nno end" })
  assert.deepEqual(parsePlaybook(`---\n${" ".repeat(9000)}\n: x\n---\na`), { fields: {}, body: "a" })
})

function start(files: Readonly<Record<string, string>>) {
  const fake = createFakeHost()
  register(fake.host)
  const { appData, app } = fake.host.shell.paths
  const path = (name: string) =>
    name.startsWith("shipped/") ? join(app(), "playbooks", name.slice(8)) : join(appData(), "Pelmora/playbooks", name)
  const write = (file: string, text: string) => {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  for (const [name, text] of Object.entries(files)) write(path(name), text)
  const list = () => fake.request("listPlaybooks") as Promise<Playbook[]>
  const work = join(appData(), "work")
  mkdirSync(work)
  return { fake, path, write, list, work }
}

test("playbooks are files, folders, and folders of those; the user's own come first", async () => {
  const { fake, list, path } = start({
    "vendor_review.md": "# Head\nCheck the vendor.",
    "legal/nda/playbook.md": "---\nid: builtin.legal.nda\n---\nRead it.",
    "legal/nda/index.md": "Not this one.",
    "legal/drafts/deep/playbook.md": "Too deep.",
    "legal/notes.txt": "No playbook.",
    "shipped/working-app/playbook.md": "Ours.",
    "shipped/other/playbook.md": "---\nid: user.vendor_review\n---\nHidden by the user's.",
  })
  using _ = fake
  const found = (await list()).map(({ id, slug, name, description, bundled }) => [id, slug, name, description, bundled])
  assert.sameDeepMembers(found, [
    ["user.vendor_review", "vendor_review", "Vendor Review", "Check the vendor.", false],
    ["builtin.legal.nda", "legal-nda", "Nda", "Read it.", false],
    ["user.working-app", "working-app", "Working App", "Ours.", true],
  ])
  assert.equal(await fake.request("readPlaybook", "user.working-app"), "Ours.")
  assert.equal((await list()).at(-1)!.assetRoot, path("shipped/working-app"))
  assert.isNull(await fake.request("readPlaybook", "nobody"))
})

test("the files of a playbook reach the working folder and never replace the user's", async () => {
  const { fake, work, write, path } = start({
    "pack/playbook.md": "Run it.",
    "pack/generate.py": "print(1)",
    "pack/data.csv": "a,b",
  })
  using _ = fake
  write(join(work, "data.csv"), "the user's own")
  const stage = (id: string) => fake.request("stagePlaybookAssets", id, work)
  assert.deepEqual(await fake.request("playbookAssets", "user.pack"), [
    { name: "data.csv", bytes: 3 },
    { name: "generate.py", bytes: 8 },
  ])
  assert.deepEqual(await stage("user.pack"), { ok: true, staged: ["generate.py"] })
  assert.equal(readFileSync(join(work, "data.csv"), "utf8"), "the user's own")
  write(path("pack/generate.py"), "print(2)")
  await stage("user.pack")
  assert.equal(readFileSync(join(work, "generate.py"), "utf8"), "print(2)")
  assert.deepEqual(await stage("nobody"), { ok: false, staged: [] })

  // Files that the user has picked keep their names from turn to turn.
  const picked = ["one/report.txt", "two/report.txt", "work/kept.txt"].map((name) => join(dirname(work), name))
  for (const file of picked) write(file, file)
  for (let turn = 0; turn < 2; turn++) {
    const large = join(dirname(work), "large.csv")
    write(large, "")
    truncateSync(large, 70_000_000)
    const staged = await fake.request("stageFiles", [...picked, large, 5], work)
    assert.deepEqual(staged, { ok: true, staged: ["report.txt", "report-2.txt", "kept.txt"], left: [large] })
  }
  assert.sameMembers(readdirSync(work), ["data.csv", "generate.py", "report.txt", "report-2.txt", "kept.txt"])

  // The user's own file of that name is another one. What the agent makes of the copy is the copy still.
  const april = join(dirname(work), "april/data.csv")
  write(april, "April")
  for (let turn = 0; turn < 2; turn++) {
    assert.deepEqual(await fake.request("stageFiles", [april], work), { ok: true, staged: ["data-2.csv"] })
    write(join(work, "data-2.csv"), "April, added up")
  }
  assert.equal(readFileSync(join(work, "data.csv"), "utf8"), "the user's own")
})

test("a new playbook takes its files along and never the place of another", async () => {
  const { fake, write, work, path, list } = start({ "plan.md": "The first." })
  using _ = fake
  const create = (fields: object) => fake.request("createPlaybook", { name: "Plan", body: "Do it.", ...fields })
  assert.deepEqual(await create({ body: " " }), { ok: false, error: "The playbook body is required." })
  assert.deepInclude(await create({}), { ok: true, id: "user.plan-2", slug: "plan-2", name: "Plan", files: [] })

  const files = ["a/data.csv", "b/data.csv", "Playbook.md"].map((name) => join(work, name))
  for (const file of files) write(file, file)
  const made = await create({ files: [...files, join(work, "missing")] })
  assert.deepInclude(made, { id: "user.plan-3", files: ["data.csv", "data-2.csv", "Playbook-2.md"] })
  assert.isTrue(existsSync(path("plan-3/playbook.md")))
  assert.lengthOf(await list(), 3)
})
