import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterEach, assert, beforeEach, describe, expect, test, vi } from "vitest"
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

const set = "DB=shop.sqlite\nDB_PASS=live\n"
const both = ["DB", "DB_PASS"]

describe("of the saved variables, a project keeps", () => {
  test.each<[name: string, files: Record<string, string>, command: string, left: readonly string[]]>([
    [
      "all that its files set, keys as well",
      { "shop/.env.test": "DB=a", "shop/db.env": "DB_PASS=test" },
      "serve",
      both,
    ],
    ["no key for a setting or another key", { "shop/.env": "DB_NAME=a\nDB_USER_PASS=a" }, "serve", ["DB"]],
    ["a key with an address and a key beside it", { "shop/.env": "DB_HOST=a\nDB_TOKEN=a" }, "serve", both],
    ["nothing that the command asks for", { "shop/.env": set }, "echo $DB", ["DB_PASS"]],
    ["nothing that an inner command asks for", { "shop/.env": set }, "sh -c 'echo $DB'", ["DB_PASS"]],
    ["nothing that stands behind a document", { "shop/.env": set }, "cat <<'E' > $DB/a\n$DB_PASS\nE", ["DB_PASS"]],
    ["what only a program asks for", { "shop/.env": set }, "python - <<'E'\nenviron['DB'], '$DB'\nE", both],
    ["all when its file is written", {}, "cp .env.example .env && serve", both],
    ["all when its file is written in another way", {}, "cat <<E > .env\nA=1\nE\nserve", both],
    ["all when its file is named in quotes", {}, 'echo "A=1" > "$HOME/.env"; serve', both],
    ["nothing for code that reads a variable", {}, "node -e 'a => process.env.DB'; b => process.env.DB", []],
    ["what is set above it", { ".env": set }, "serve", both],
    ["nothing for a copy", { "shop/.env.local.example": set, "shop/example.env": set }, "serve", []],
    ["nothing for an empty line or a reference", { "shop/.env": "DB=\nDB_PASS={{env:DB_PASS}}" }, "serve", []],
    ["what is set four levels below", { "shop/a/b/c/d/.env": set }, "serve", both],
    ["nothing for what is installed there", { "shop/node_modules/a/.env": set, "shop/.venv/.env": set }, "serve", []],
    ["nothing for a Python environment", { "shop/venv/pyvenv.cfg": "", "shop/venv/lib/.env": set }, "serve", []],
    ["what is set around a path outside", { "My Shop/.env": set }, "cd ../My\\ Shop/api; serve", both],
    ["the same in quotes", { "My Shop/api/.env": set }, "echo don\\'t; cd '../My Shop' && serve", both],
    ["the same for what the shell fills in", { "web/.env": set }, "for p in ../w*/; do (cd $p && serve); done", both],
    ["its mode", {}, "echo $NODE_ENV", []],
    ["all in a test run", {}, "npm run test:unit", both],
    ["what a test run does not set", {}, 'DB="$DB" node --test', ["DB_PASS"]],
    ["nothing for a program that is called like one", {}, "test -f a && python test_api.py", []],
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

test("a command that runs tests beside something that needs a saved value is refused", async () => {
  await leftToProject('export DB=test && migrate "$DB" && npm test', root)
  await expect(leftToProject('npm test && cp -r dist "$DB/"', root)).rejects.toThrow("$DB would be empty")
})

test("of what cannot be read in time, only keys without settings beside them are given", async () => {
  setEnvKeyProvider(() => ({ SHOP_URL: "http://a", SHOP_TOKEN: "live", MAIL_PASSWORD: "live" }))
  const reason = "left out, as not all folders could be searched for .env files"
  let now = 0
  vi.spyOn(Date, "now").mockImplementation(() => (now += 60_000))
  const left = await leftToProject("serve", root).finally(() => vi.restoreAllMocks())
  assert.deepEqual(left, [
    { name: "SHOP_URL", reason },
    { name: "SHOP_TOKEN", reason },
  ])
})

test.each([
  ["a program that failed", "DBS", 2, /^\[DB, DB_PASS: left to \/shop\/\.env\. /],
  ["a key that is missed", "DB_PASS is not set", 0, /^\[DB_PASS, DB: .* DB_PASS="\$DB_PASS"\.\]$/],
  ["a service that refuses", "401 Invalid API key", 0, /^\[DB, DB_PASS: /],
  ["a search that finds nothing", "", 1, /^$/],
  ["what shows the value", "# DB_PASS of the shop\nDB_PASS=test", 0, /^$/],
  ["a reference", "password: {{env:DB_PASS}}", 0, /^$/],
])("an answer tells of left variables, or not: %s", (_name, output, exitCode, note) => {
  const left = ["NODE_ENV", "DB", "DB_PASS"].map((name) => ({ name, reason: "left to /shop/.env" }))
  assert.match(noteOnLeft(left, output, exitCode), note)
})
