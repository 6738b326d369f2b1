import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { migrateLegacyUserData } from "./migrateLegacyUserData.ts"

test("what an older version has left is copied once, and never over a folder that is in use", () => {
  using fake = createFakeHost()
  const { host } = fake
  const old = host.shell.paths.oldUserData()
  mkdirSync(join(old, "library"), { recursive: true })
  for (const name of ["appstate.json", "library/a.md", "foreign.txt"]) writeFileSync(join(old, name), "old")

  migrateLegacyUserData({ ...host, launch: { ...host.launch, profile: "Other" } })
  assert.isFalse(existsSync(host.dataFile("appstate.json")))
  migrateLegacyUserData(host)
  assert.equal(readFileSync(host.dataFile("library/a.md"), "utf8"), "old")
  assert.isFalse(existsSync(host.dataFile("foreign.txt")))

  writeFileSync(host.dataFile("library/a.md"), "new")
  migrateLegacyUserData(host)
  assert.equal(readFileSync(host.dataFile("library/a.md"), "utf8"), "new")
  assert.equal(readFileSync(join(old, "library/a.md"), "utf8"), "old")
})
