import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { assert, onTestFinished, test } from "vitest"
import { writeFile } from "./files.ts"
import { createRouter } from "./router.ts"
import { createWorkflowOutputs } from "./workflowOutputs.ts"

function workflowOutputs() {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const dispatch = createRouter({
    tools: [writeFile],
    withheld: [],
    families: [],
    libraryFolder: () => null,
    secrets: () => [],
  })
  const { write, keep } = createWorkflowOutputs({
    file: () => join(folder, ".outputs.json"),
    dispatch,
    pathOnDisk: async (_root, path) => path,
  })
  return {
    path: join(folder, "report.md"),
    run: (content: string, { workflow = "digest", name = "report.md", isByStep = false } = {}) =>
      write(workflow, folder, name, content, isByStep),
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

test("a file that the step itself has changed stays, and its output has one name beside it", async () => {
  const { path, run, files } = workflowOutputs()
  for (const day of ["Monday", "Tuesday"]) {
    appendFileSync(path, `${day}\n`)
    assert.deepEqual(await run(`Added ${day}.`, { isByStep: true }), { ok: true, path: "report-2.md" })
  }
  assert.deepEqual(files(), { "report.md": "Monday\nTuesday\n", "report-2.md": "Added Tuesday." })
})

test("a report from before there was a record of runs is replaced when its name is no user's", async () => {
  const { path, run } = workflowOutputs()
  const names = ["_wf/look.md", "_wf/new.md", "report.md"]
  mkdirSync(join(dirname(path), "_wf"))
  for (const name of names) {
    const file = join(dirname(path), name)
    writeFileSync(file, "older")
    if (name !== "_wf/new.md") utimesSync(file, 1, 1)
  }
  const written = await Promise.all(names.map((name) => run("new", { workflow: name, name })))
  assert.deepEqual(
    written.map((result) => result.ok && result.kept),
    [undefined, "_wf/new-2.md", "report-2.md"],
  )
})
