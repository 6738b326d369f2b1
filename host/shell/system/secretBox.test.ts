import { randomBytes } from "node:crypto"
import { assert, test } from "vitest"
import { decrypt, encrypt } from "./secretBox.ts"

test("a text comes back with its key, and only unchanged", () => {
  const key = randomBytes(32)
  const bytes = encrypt("Geheimnis 🔑", key)
  assert.equal(decrypt(bytes, key), "Geheimnis 🔑")
  assert.notDeepEqual(encrypt("Geheimnis 🔑", key), bytes)
  assert.throws(() => decrypt(bytes, randomBytes(32)))
  for (const place of [0, 5, 20, bytes.length - 1]) {
    const changed = Uint8Array.from(bytes)
    changed[place] = (changed[place] as number) ^ 1
    assert.throws(() => decrypt(changed, key))
  }
})
