import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterEach, assert, beforeEach, describe, test } from "vitest"
import { setEnvKeyProvider } from "./env.ts"
import { leftToProject, noteOnLeft } from "./projectVariables.ts"

let root = ""
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "pelmora-test-")))
  setEnvKeyProvider(() => ({ DB: "shop.sqlite", DB_PASS: "live", NODE_ENV: "production" }))
})
afterEach(() => {
  setEnvKeyProvider(undefined)
  rmSync(root, { recursive: true })
})

const [set, other] = ["DB=shop.sqlite\nDB_PASS=live\n", "DB=test.sqlite\nDB_PASS=test\n"]

describe("of the saved variables, a project keeps", () => {
  test.each<[name: string, files: Record<string, string>, command: string, left: readonly string[]]>([
    ["what its file sets, but not the same key", { "shop/.env": set }, "phpunit", ["DB"]],
    ["another key", { "shop/.env": set, "shop/.env.test": other }, "phpunit", ["DB", "DB_PASS"]],
    ["nothing that the command asks for", { "shop/.env": other }, "echo $DB", ["DB_PASS"]],
    ["what is set above it", { ".env": other }, "phpunit", ["DB", "DB_PASS"]],
    ["nothing for a copy", { "shop/.env.local.example": other, "shop/.env.defaults": other }, "phpunit", []],
    ["nothing for an empty line or a reference", { "shop/.env": "DB=\nDB_PASS={{env:DB_PASS}}" }, "phpunit", []],
    ["nothing for another project below", { "shop/old/.env": other }, "phpunit", []],
    ["what the folder of a program sets", { "shop/old/.env": set }, "python3 old/main.py", ["DB"]],
    ["what a folder sets that is gone to", { "shop/an old/api/.env": set }, "cd 'an old' && ls api", ["DB"]],
    ["what its parts set", { "shop/.git/HEAD": "", "shop/packages/web/.env": set }, "npm test", ["DB"]],
    ["nothing for a repository in it", { "shop/.git/HEAD": "", "shop/old/.git": "", "shop/old/.env": set }, "ls", []],
    ["its mode", {}, "echo $NODE_ENV", []],
  ])("%s", async (_name, files, command, expected) => {
    mkdirSync(join(root, "shop"))
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true })
      writeFileSync(join(root, path), text)
    }
    const left = (await leftToProject(command, join(root, "shop"))).map(({ name }) => name)
    const mode = command.includes("NODE_ENV") ? [] : ["NODE_ENV"]
    assert.deepEqual(left, [...expected, ...mode])
  })
})

test("an answer tells of a missing variable when the program does, or has failed without another key", () => {
  const left = [
    { name: "DB", isOtherKey: false },
    { name: "DB_PASS", isOtherKey: true },
  ]
  assert.equal(noteOnLeft(left, "DBS", false), "")
  assert.equal(noteOnLeft(left, "# DB of the shop\nDB=shop.sqlite", false), "")
  assert.equal(noteOnLeft(left, "password: {{env:DB}}", false), "")
  assert.match(noteOnLeft(left, "DB is not set", false), /^\[DB: .* \$DB /)
  assert.match(noteOnLeft(left, "401", true), /^\[DB_PASS: /)
})
