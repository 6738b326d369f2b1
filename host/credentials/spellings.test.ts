import { assert, test } from "vitest"
import { secretOf, withoutSecrets } from "./hiddenText.ts"

const inPage = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;")
const inJson = (text: string) => JSON.stringify(text).slice(1, -1)
const spellings: Readonly<Record<string, (text: string) => string>> = {
  "as it is": (text) => text,
  JSON: inJson,
  "JSON in JSON": (text) => inJson(inJson(text)),
  "JSON without signs": (text) =>
    text.replace(/[^\w -]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}`),
  "an address": encodeURIComponent,
  "an address in an address": (text) => encodeURIComponent(encodeURIComponent(text)),
  "a form": (text) => new URLSearchParams([["", text]]).toString().slice(1),
  "a page": inPage,
  "a page by numbers": (text) => text.replace(/[^\w ]/g, (sign) => `&#${sign.charCodeAt(0)};`),
  "JSON in a page": (text) => inPage(inJson(text)),
  "a page in JSON": (text) => inJson(inPage(text)),
  "JSON in an address": (text) => encodeURIComponent(inJson(text)),
  YAML: (text) => text.replaceAll("'", "''"),
  CSV: (text) => text.replaceAll('"', '""'),
  "a shell": (text) => text.replaceAll("'", "'\\''"),
  "a small shell": (text) => text.replaceAll("'", `'"'"'`),
  "a shell's words": (text) => text.replace(/[^\w\n]/g, "\\$&"),
  "a shell in JSON": (text) => inJson(text.replaceAll("'", "'\\''")),
}

const signs = [..."abcnrtuxXYZ0129\\\\''\"\"&<>%$/+=-_ .{}:@#;!é\n"]
let seed = 7
const random = (below: number): number => {
  seed = (seed * 1103515245 + 12345) % 2147483648
  return Math.floor(seed / 65536) % below
}
const values = Array.from({ length: 200 }, () => {
  const middle = Array.from({ length: 6 + random(14) }, () => signs[random(signs.length)])
  return `aB3${middle.join("")}z`
})

test.each(Object.entries(spellings))("a secret is found in %s, and nothing beside it", (_name, spell) => {
  for (const value of values) {
    for (const [before, after] of [
      ["", ""],
      ['k="', '"\nport=8080'],
      ["port: 8080\nk: '", "' # a"],
    ] as const) {
      const text = before + spell(value) + after
      assert.equal(
        withoutSecrets(text, [secretOf(value, "{key}")]),
        `${before}{key}${after}`,
        JSON.stringify([value, text]),
      )
    }
  }
})

test("what only resembles a secret stays", () => {
  for (const value of values) {
    const other = value.replace(/[^a-z]/gi, (sign) => (sign === "." ? "," : "."))
    if (other !== value) assert.equal(withoutSecrets(other, [secretOf(value, "{key}")]), other)
  }
})

test.each(["============", "@#$%^&*()_+!", "' ' ' ' ' '", "\\=\\=\\=\\=\\=\\="])(
  "%s is soon looked for in a text of backslashes",
  (value) => {
    const text = "\\".repeat(20_000)
    const start = performance.now()
    assert.equal(withoutSecrets(text, [secretOf(value, "{key}")]), text)
    assert.isBelow(performance.now() - start, 10_000)
  },
)
