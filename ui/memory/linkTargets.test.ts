import { assert, test } from "vitest"
import { brainLinksToLinks, decodeTarget, WIKILINK_HREF_PREFIX, wikilinksToLinks } from "./linkTargets.ts"

const notes: readonly [text: string, links: string][] = [
  ["See [[Acme Corp|the client]].", "See [the client](#wikilink:Acme%20Corp)."],
  ["[[ Plan #Q3]]", "[Plan](#wikilink:Plan)"],
  ["| [[Anvils\\|the heavy ones]] |", "| [the heavy ones](#wikilink:Anvils) |"],
  ["![[old harbour.png|300]]", "![old harbour.png](old%20harbour.png)"],
  ["[[Budget (2025)]]", "[Budget (2025)](#wikilink:Budget%20%282025%29)"],
  ["`[[a]]` [[b]] ```\n[[c]]\n``` [[d]]", "`[[a]]` [b](#wikilink:b) ```\n[[c]]\n``` [d](#wikilink:d)"],
  ["```\n[[open]]", "```\n[[open]]"],
  ["[[ ]] and [x](y)", "[[ ]] and [x](y)"],
]

test.each(notes)("the links of a note: %s", (text, links) => {
  assert.equal(wikilinksToLinks(text), links)
})

test("the links of a Brain entry hold a title as it is", () => {
  assert.equal(brainLinksToLinks("[[A|b #c]] [[ ]] [[a[b]]]"), "[A|b #c](#pmr-brain/A%7Cb%20%23c) [[ ]] [[a[b]]]")
  const script = "```sh\nif [[ -f shop.pid ]]; then stop; fi\n```"
  assert.equal(brainLinksToLinks(script), script)
})

test("a link target comes back as it went in, also when it was typed by hand", () => {
  const address = /\]\((.*)\)/.exec(wikilinksToLinks("[[Budget (50 %) & \u{1f4b6}]]"))?.[1] ?? ""
  assert.equal(decodeTarget(address.slice(WIKILINK_HREF_PREFIX.length)), "Budget (50 %) & \u{1f4b6}")
  assert.equal(decodeTarget("100%"), "100%")
})
