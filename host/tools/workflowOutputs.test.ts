import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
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
    run: (content: string, workflow = "digest", name = "report.md") => write(workflow, folder, name, content),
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

test("what anybody else has written stays, and the output goes beside it each time", async () => {
  const { path, run, files } = workflowOutputs()
  writeFileSync(path, "400 lines of the user's")
  assert.deepEqual(await run("first"), { ok: true, path: "report-2.md" })
  await run("second")
  await run("another workflow's", "diary")
  assert.deepEqual(files(), {
    "report.md": "400 lines of the user's",
    "report-2.md": "second",
    "report-3.md": "another workflow's",
  })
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
  const written = await Promise.all(names.map((name) => run("new", name, name)))
  assert.deepEqual(
    written.map((result) => result.ok && result.path),
    ["_wf/look.md", "_wf/new-2.md", "report-2.md"],
  )
})
