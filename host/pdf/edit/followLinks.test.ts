import { assert, test } from "vitest"
import { followedAddress } from "./followLinks.ts"

const cases: [string, string, string, string, string | undefined][] = [
  [
    "an e-mail address",
    "mailto:old@example.org",
    "Write to old@example.org.",
    "Write to new@example.org.",
    "mailto:new@example.org",
  ],
  ["one with a subject", "mailto:old@a.org?subject=Hi", "old@a.org", "new@b.com", "mailto:new@b.com?subject=Hi"],
  ["a web address", "https://www.example.org/", "See www.example.org", "See example.com", "https://example.com/"],
  [
    "one that is written out",
    "https://a.org/shop",
    "(https://a.org/shop)",
    "(https://a.org/store)",
    "https://a.org/store",
  ],
  ["a title with a year", "https://a.org/2026.pdf", "Report 2026", "Report 2027", undefined],
  ["an address that became a name", "mailto:old@a.org", "old@a.org", "the office", undefined],
  ["one of two addresses", "mailto:a@x.org", "a@x.org, b@x.org", "a@x.org, c@x.org", undefined],
]
test.each(cases)("a link under %s", (_name, address, before, after, expected) => {
  assert.equal(followedAddress(address, before, after), expected)
})
