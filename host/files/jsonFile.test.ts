import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { readJson, writeJson } from "./jsonFile.ts"
import { createSecrets } from "./secrets.ts"

test("a missing file reads as the fallback and nothing is made", () => {
  using fake = createFakeHost()
  assert.deepEqual(readJson(fake.host.dataFile("a.json"), ["none"]), ["none"])
  assert.isFalse(existsSync(fake.userData))
})

test("a damaged file is set aside with its bytes", () => {
  using fake = createFakeHost()
  const path = fake.host.dataFile("a.json")
  assert.isTrue(writeJson(path, { a: 1 }))
  for (const damaged of ["", '{"a": ']) {
    writeFileSync(path, damaged)
    assert.isNull(readJson(path, null))
    assert.isFalse(existsSync(path))
  }
  const kept = readdirSync(fake.userData).filter((name) => /^a\.json\.corrupt-\d+$/.test(name))
  assert.isNotEmpty(kept)
})

test("a file that could not be read is not written over", () => {
  using fake = createFakeHost()
  const path = fake.host.dataFile("a.json")
  mkdirSync(path, { recursive: true }) // A folder in its place cannot be read, whoever runs the test.
  assert.equal(readJson(path, "fallback"), "fallback")
  rmdirSync(path)
  writeFileSync(path, '"kept"')
  assert.isFalse(writeJson(path, "fallback and more"))
  assert.equal(readJson(path, "fallback"), "kept")
  assert.isTrue(writeJson(path, "kept and more"))
  assert.deepEqual(readdirSync(fake.userData), ["a.json"])
})

test("secrets are stored encrypted, and older clear ones are still read", () => {
  using fake = createFakeHost()
  const path = fake.host.dataFile("secrets.json")
  writeJson(path, { old: { plain: "from before" }, foreign: { enc: "" } })
  const secrets = createSecrets(fake.host)
  secrets.setSecret("auth", "token-1")
  assert.equal(secrets.getSecret("auth"), "token-1")
  assert.equal(secrets.getSecret("old"), "from before")
  assert.isFalse(readFileSync(path, "utf8").includes("token-1"))
  secrets.setSecret("auth", "")
  assert.isNull(secrets.getSecret("auth"))
  assert.deepEqual(Object.keys(readJson(path, {})), ["old", "foreign"])
})

test("without a key store a secret lasts as long as the run, and nothing is written in clear", () => {
  let isAvailable = true
  const secretBox = {
    prepare: async () => {},
    available: () => isAvailable,
    encrypt: (text: string) => Buffer.from(text).reverse(),
    decrypt: () => {
      throw new Error("This key is from another computer.")
    },
  }
  using fake = createFakeHost({ secrets: secretBox })
  const secrets = createSecrets(fake.host)
  secrets.setSecret("auth", "token-1")
  assert.isNull(secrets.getSecret("auth"), "what cannot be decrypted reads as nothing")
  isAvailable = false
  secrets.setSecret("auth", "token-2")
  assert.equal(secrets.getSecret("auth"), "token-2")
  assert.equal(readFileSync(join(fake.userData, "secrets.json"), "utf8"), "{}")
  assert.isNull(createSecrets(fake.host).getSecret("auth"))
})
