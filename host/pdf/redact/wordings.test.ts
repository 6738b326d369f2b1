import { assert, test } from "vitest"
import { Wordings } from "./wordings.ts"

test.each([
  "https://example.org/J%C3%BCrgen-M%C3%BCller",
  "mailto:team@example.org?subject=Anfrage%20M%FCller",
  "https://example.org/?q=Anna+M%C3%BCller",
])("a name is found in the address %s, and taken out of it", (address) => {
  const name = new Wordings([address.includes("Anna") ? "Anna Müller" : "Müller"])
  assert.lengthOf(name.in(address), 1)
  assert.notMatch(name.without(address), /M%(C3%BC|FC)ller/)
})
