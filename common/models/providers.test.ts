import { assert, test } from "vitest"
import { PROVIDERS, providerAt } from "./providers.ts"

test("every provider has an address and a name for its key of its own, or another one would be cut off", () => {
  const keyNames = new Set<string>()
  for (const [id, { base, envVar }] of Object.entries(PROVIDERS)) {
    assert.equal(providerAt(base), id, `${id} has the address of another provider`)
    assert.isFalse(keyNames.has(envVar), `${id} has the key of another provider, ${envVar}`)
    keyNames.add(envVar)
  }
})
