import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterEach, assert, beforeEach, describe, test } from "vitest"
import { setEnvKeyProvider } from "./env.ts"
import { leftToProject, noteOnLeft } from "./projectVariables.ts"

let root = ""
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "pelmora-test-")))
  setEnvKeyProvider(() => ({
    KEY: "live",
    ROLE_KEY: "live",
    DB: "postgres://shop:live@db/shop",
    NODE_ENV: "production",
  }))
})
afterEach(() => {
  setEnvKeyProvider(undefined)
  rmSync(root, { recursive: true })
})

describe("of the saved variables, a command does not get", () => {
  test.each<[name: string, files: Record<string, string>, command: string, left: readonly string[]]>([
    ["an address with a login and a mode", {}, "npm run deploy && npm test", ["DB", "NODE_ENV"]],
    ["any that it does not name", {}, 'NODE_ENV="$NODE_ENV" migrate "$DB"', []],
    ["what the project sets", { "shop/.env.local": "KEY=a" }, "serve", ["KEY", "DB", "NODE_ENV"]],
    ["what it sets, unless the command names it", { "shop/.env": "KEY=a" }, "curl -H $KEY", ["DB", "NODE_ENV"]],
    ["what is set above it", { ".env": "KEY=a" }, "serve", ["KEY", "DB", "NODE_ENV"]],
    ["but what is set above its repository", { ".env": "KEY=a", "shop/.git/a": "" }, "serve", ["DB", "NODE_ENV"]],
    [
      "what is set in a folder that it names",
      { "my web/.env": "KEY=a" },
      "cd '../my web' && serve",
      ["KEY", "DB", "NODE_ENV"],
    ],
    ["but what is set below", { "shop/api/.env": "KEY=a" }, "serve", ["DB", "NODE_ENV"]],
    [
      "but what tests, servers and copies set",
      { "shop/.env.test": "KEY=a", "shop/.env.example": "KEY=a" },
      "serve",
      ["DB", "NODE_ENV"],
    ],
    ["but empty lines and references", { "shop/.env": "KEY=\nROLE_KEY={{env:ROLE_KEY}}" }, "serve", ["DB", "NODE_ENV"]],
  ])("%s", async (_name, files, command, expected) => {
    mkdirSync(join(root, "shop"))
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true })
      writeFileSync(join(root, path), text)
    }
    const left = await leftToProject(command, join(root, "shop"), root)
    assert.deepEqual(
      left.map(({ name }) => name),
      expected,
    )
  })
})

test.each([
  [
    "a variable that is missed",
    "DB is not set",
    /^\[Saved, but not given to this command: DB \(left to \.env\)\. .* DB="\$DB"/,
  ],
  ["another failure", "DBS: 401 Invalid API key", /^$/],
  ["a key that the output held", "-DB_URL={{env:DB}}", /^$/],
  ["JSON", '{"error":"DB is not set"}', /^$/],
])("an answer tells of left variables, or not: %s", (_name, output, note) => {
  const left = ["DB", "KEY"].map((name) => ({ name, reason: "left to .env" }))
  assert.match(noteOnLeft(left, output), note)
})
