import { appendFileSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { assert, onTestFinished, test } from "vitest"
import { writeFile } from "./files.ts"
import { createRouter } from "./router.ts"
import { createWorkflowOutputs, forgetOutputs, outputsFile } from "./workflowOutputs.ts"

function workflowOutputs() {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const host = { dataFile: (name: string) => join(folder, `.${name}`) }
  const dispatch = createRouter({
    tools: [writeFile],
    withheld: [],
    families: [],
    libraryFolder: () => null,
    secrets: () => [],
  })
  const { write, keep } = createWorkflowOutputs({
    file: () => outputsFile(host),
    dispatch,
    pathOnDisk: async (_root, path) => path,
  })
  return {
    path: join(folder, "report.md"),
    run: (content: string, { workflow = "digest", name = "report.md", isByStep = false } = {}) =>
      write(workflow, folder, name, content, isByStep),
    forget: (workflow: string) => forgetOutputs(host, workflow),
    end: () => keep("digest", folder, ["report.md"]),
    files: () =>
      Object.fromEntries(
        readdirSync(folder)
          .filter((name) => !name.startsWith("."))
          .map((name) => [name, readFileSync(join(folder, name), "utf8")]),
      ),
  }
}

test("an output takes the place of the last run's, also when that was worked over by a later step", async () => {
  const { path, run, end, files } = workflowOutputs()
  await run("first")
  appendFileSync(path, ", polished")
  await end()
  await run("second")
  assert.deepEqual(files(), { "report.md": "second" })
})

test("an output always has its usual name, and what anybody else has written there is kept beside it once", async () => {
  const { path, run, files } = workflowOutputs()
  writeFileSync(path, "400 lines of the user's")
  assert.deepEqual(await run("first"), { ok: true, path: "report.md", kept: "report-2.md" })
  assert.deepEqual(await run("second"), { ok: true, path: "report.md" })
  appendFileSync(path, ", corrected")
  assert.deepEqual(await run("third"), { ok: true, path: "report.md", kept: "report-3.md" })
  assert.deepEqual(files(), {
    "report.md": "third",
    "report-2.md": "400 lines of the user's",
    "report-3.md": "second, corrected",
  })
})

test("a report is known again in a folder that has another name by now", async () => {
  const { path, run, files } = workflowOutputs()
  await run("first")
  const later = join(dirname(path), "later.md")
  renameSync(path, later)
  assert.deepEqual(await run("second", { name: "later.md" }), { ok: true, path: "later.md" })
  assert.deepEqual(files(), { "later.md": "second" })
})

test("a file that a step writes itself stays, also when it adds nothing, and the output has one name beside it", async () => {
  const { path, run, files } = workflowOutputs()
  for (const day of ["Monday", "", "Wednesday", ""]) {
    appendFileSync(path, day)
    assert.deepEqual(await run(`Added ${day}.`, { isByStep: Boolean(day) }), { ok: true, path: "report-2.md" })
  }
  appendFileSync(path, ", by hand")
  await run("Added nothing.")
  assert.deepEqual(files(), { "report.md": "MondayWednesday, by hand", "report-2.md": "Added nothing." })
})

test("a report that its step has saved itself for once stays that week, and is the workflow's again in the next", async () => {
  const { path, run, files } = workflowOutputs()
  await run("first")
  writeFileSync(path, "second")
  await run("Saved.", { isByStep: true })
  await run("third")
  assert.deepEqual(files(), { "report.md": "third", "report-2.md": "Saved.", "report-3.md": "second" })
})

test("two workflows with one file name have a steady name each, until one of them is deleted", async () => {
  const { run, forget, files } = workflowOutputs()
  for (const isByStep of [false, true]) {
    // In the second week they overlap, and the file of one changes while the other runs.
    await run("sales 1", { workflow: "sales" })
    await run("stock 1", { workflow: "stock", isByStep })
  }
  for (const workflow of ["sales", "stock"]) await run(`${workflow} 2`, { workflow })
  assert.deepEqual(files(), { "report.md": "sales 2", "report-2.md": "stock 2" })
  forget("sales")
  await run("stock 3", { workflow: "stock" })
  assert.deepEqual(files(), { "report.md": "stock 3", "report-2.md": "stock 2", "report-3.md": "sales 2" })
})
