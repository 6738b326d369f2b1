import { assert, test } from "vitest"
import { HandedOut } from "../credentials/handedOut.ts"
import { type Secret, secretOf } from "../credentials/hiddenText.ts"
import { setEnvKeyProvider } from "./env.ts"
import { withKeysIn } from "./ownKeys.ts"

const withOwnKeys = (text: string, before: string, saved: readonly Secret[]) => withKeysIn(before, text, saved).meant

const secrets = [
  secretOf("https://shop.example/$1", "{{env:SITE}}"),
  secretOf("-----KEY\nabc\n-----END\n", "{{env:PEM}}"),
]
const cases = [
  [
    "a key that the file holds stays",
    'url = "{{env:SITE}}", n = 2',
    'url = "https://shop.example/$1"',
    'url = "https://shop.example/$1", n = 2',
  ],
  [
    "also one of several lines",
    "{{env:PEM}}\n{{env:PEM}}\n{{env:PEM}}\nend",
    "-----KEY\nabc\n-----END\n",
    "-----KEY\nabc\n-----END\nend",
  ],
  ["none comes into another file", "{{env:SITE}}", "nothing of it", "{{env:SITE}}"],
] as const
test("a long key is put back whole", () => {
  const line = "MIIEvQIBADANBgkqhkiG9w0BAQEFAASC1234"
  const pem = `-----KEY\n${line}\n${line.toLowerCase()}X\n-----END`
  const saved = [pem, line, `${line.toLowerCase()}X`].map((value) => secretOf(value, "{{env:PEM}}"))
  const shown = Array(4).fill("{{env:PEM}}").join("\n")
  assert.equal(withOwnKeys(`${shown}\nb`, `${pem}\na`, saved), `${pem}\nb`)
  assert.equal(withOwnKeys("{{env:PEM}}\nb", `${pem}\na`, saved), `${pem}\nb`)
  assert.equal(withOwnKeys(`${shown}\nb`, `${pem}\na`.replaceAll("\n", "\r\n"), saved), `${pem}\nb`)
  assert.equal(withOwnKeys(shown, pem.replaceAll("\n", "\n  "), saved), pem.replaceAll("\n", "\n  "))
})

test("a file that only names a key goes on naming it", () => {
  assert.equal(withOwnKeys('a("{{env:SITE}}", 2)', 'a("{{env:SITE}}")', secrets), 'a("{{env:SITE}}", 2)')
  const added = 'a("{{env:SITE}}")\nb("https://c.example/?d={{env:SITE}}")'
  assert.equal(withOwnKeys(added, 'a("{{env:SITE}}")', secrets), added)
})

test("of a key that stands there in two forms neither is lost", () => {
  const file = "PASSWORD=p@ss/W0rd19x\nURL=db://u:p%40ss%2FW0rd19x@host"
  const saved = [secretOf("p@ss/W0rd19x", "{{env:PASSWORD}}")]
  const shown = "PASSWORD={{env:PASSWORD}}\nURL=db://u:{{env:PASSWORD}}@host"
  assert.equal(withOwnKeys(`PORT=1\n${shown}`, file, saved), `PORT=1\n${file}`)
  assert.equal(withOwnKeys(`${shown}\nCOPY={{env:PASSWORD}}`, file, saved), `${file}\nCOPY=p@ss/W0rd19x`)
})

test("a key that another one contains is put back in its own place", () => {
  const file = "PASSWORD=Vk7-blue-Harbor42\nURL=db://u:Vk7-blue-Harbor42@host"
  const saved = [
    secretOf("Vk7-blue-Harbor42", "{{env:PASSWORD}}"),
    secretOf("db://u:Vk7-blue-Harbor42@host", "{{env:URL}}"),
  ]
  assert.equal(withOwnKeys("PASSWORD={{env:PASSWORD}}\nURL={{env:URL}}", file, saved), file)
})

test("a key keeps its spelling, and is put between no other quotation marks", () => {
  const inJson = JSON.stringify({ key: "-----KEY\nabc\n-----END\n" })
  const edited = withOwnKeys('{"port":2,"key":"{{env:PEM}}\\n"}', inJson, secrets)
  assert.deepEqual(JSON.parse(edited), { port: 2, key: "-----KEY\nabc\n-----END\n" })
  assert.throws(() => withOwnKeys("key: '{{env:PEM}}'", inJson, secrets), "Nothing was written")
})

test("of an old and a new key under one name each stays whole", () => {
  const saved = ["hunter-Green7", "hunter-Green7-2027"].map((value) => secretOf(value, "{{env:KEY}}"))
  assert.equal(
    withOwnKeys("PORT=2\nK={{env:KEY}}", "PORT=1\nK=hunter-Green7-2027", saved),
    "PORT=2\nK=hunter-Green7-2027",
  )
})

test("tells when the file goes on holding an older key than the saved one", () => {
  const saved = ["sk_old_4eC39HqLyj", "sk_new_WDarjtT1zd"].map((value) => secretOf(value, "{{env:KEY}}"))
  setEnvKeyProvider(() => ({ KEY: "sk_new_WDarjtT1zd" }))
  const noteFor = (before: string, given: unknown) => withKeysIn(before, given, saved).note
  assert.include(noteFor("K=sk_old_4eC39HqLyj", "K={{env:KEY}}"), "run_shell, which is given it as $KEY")
  assert.equal(noteFor("K=sk_new_WDarjtT1zd", "K={{env:KEY}}"), "")
  assert.equal(noteFor("K=sk_old_4eC39HqLyj", { find: "K={{env:KEY}}", replace: "" }), "")
  setEnvKeyProvider(undefined)
})

for (const [name, text, before, expected] of cases) {
  test(name, () => assert.equal(withOwnKeys(text, before, secrets), expected))
}

test("a new reference may stand beside what stays, and a key is known by each of its names", () => {
  const page = 'const port = "8080-and-more"\n'
  const added = `${page}fetch(url, { Authorization: "{{env:KEY}}" })\n`
  assert.equal(withOwnKeys(added, page, []), added)
  const handedOut = new HandedOut((name) => `{{env:${name}}}`)
  for (const name of ["A", "B", "A", "B"]) handedOut.add("hunter-Green7", name)
  for (const name of ["A", "B"])
    assert.equal(
      withOwnKeys(`X=2\nK={{env:${name}}}`, "X=1\nK=hunter-Green7", handedOut.secrets),
      "X=2\nK=hunter-Green7",
    )
})

test.each([
  ["URL=db://u:p%40ss%2FW0rd@host", "PASSWORD={{env:KEY}}"],
  ["PASSWORD=p@ss/W0rd", "PASSWORD={{env:KEY}}\nURL=db://u:{{env:KEY}}@host"],
  ["<p>p@ss/W0rd&amp;</p>", "Password: {{env:KEY}}"],
  ["Password: p@ss/W0rd&", "<p>{{env:KEY}}</p>"],
])("the key in %s is not put where it has another spelling", (before, text) => {
  const saved = ["p@ss/W0rd&", "p@ss/W0rd"].map((value) => secretOf(value, "{{env:KEY}}"))
  assert.throws(() => withOwnKeys(text, before, saved), "Nothing was written")
})

test("what a file holds of a key is never taken for the key", () => {
  const saved = [secretOf("postgres://shop:8sKdL2mQx9Za@dpg-cmf2m7w8-a/shop", "{{env:URL}}")]
  const file = "HOST=dpg-cmf2m7w8-a"
  assert.equal(withOwnKeys(`${file}\nURL={{env:URL}}`, file, saved), `${file}\nURL={{env:URL}}`)
  assert.throws(() => withOwnKeys("URL={{env:URL}}", "URL=postgres://shop:8sKdL2m…", saved), "Nothing was written")
})

test("the password of an address stays where it stands, and goes nowhere else", () => {
  const url = "postgres://shop:8sKdL2mQx9Za@db.example/shop"
  const tested = "postgres://shop:8sKdL2mQx9Za@db.example/test"
  const handedOut = new HandedOut((name) => `{{env:${name}}}`)
  handedOut.add(url, "URL")
  setEnvKeyProvider(() => ({ URL: url }))
  const write = <T>(given: T) => withKeysIn(`URL=${tested}\nPORT=1`, given, handedOut.secrets)
  const shown = "shop:{{env:URL}}@db.example/test"
  assert.deepEqual(write(`URL=postgres://${shown}\nPORT=2`), { meant: `URL=${tested}\nPORT=2`, note: "" })
  assert.equal(write({ find: shown, replace: `${shown}2` }).meant.replace, `${tested.slice("postgres://".length)}2`)
  for (const moved of ["PASSWORD={{env:URL}}", "{{env:URL}}", `PORT=2\n${shown}`])
    assert.throws(() => write(moved), "where only its password stood")
  setEnvKeyProvider(undefined)
})

test("the whole address never comes where its password stood, also when that is saved on its own later", () => {
  const [url, before] = [
    "postgres://shop:8sKdL2mQx9Za@db/shop",
    "  url: postgres://shop:8sKdL2mQx9Za@db/shop\n  pass: ",
  ]
  const handedOut = new HandedOut((name) => `{{env:${name}}}`)
  const write = (text: string) => withOwnKeys(text, `${before}8sKdL2mQx9Za`, handedOut.secrets)
  for (const [name, value] of [
    ["URL", url],
    ["PASSWORD", "8sKdL2mQx9Za"],
  ] as const) {
    handedOut.add(value, name)
    assert.equal(write("port: 1\n  url: {{env:URL}}\n  pass: {{env:URL}}"), `port: 1\n${before}8sKdL2mQx9Za`)
    assert.equal(write("url: {{env:URL}}"), `url: ${url}`)
    assert.equal(write("pass: {{env:URL}}"), "pass: 8sKdL2mQx9Za")
    assert.throws(() => write("port: 1\n  - pass={{env:URL}}"), "Nothing was written")
  }
  assert.equal(write("- pass={{env:PASSWORD}}"), "- pass=8sKdL2mQx9Za")
})

const block = "  key: |\n    -----KEY\n    abc\n    -----END\n"
test.each([
  [
    "a block that is indented anew",
    block,
    " key: |\n  {{env:PEM}}\n{{env:PEM}}",
    " key: |\n  -----KEY\n  abc\n  -----END",
  ],
  ["a key that gets quotation marks", "PASSWORD=Harbor#42", 'PASSWORD="{{env:KEY}}"', 'PASSWORD="Harbor#42"'],
  [
    "of two spellings the one that fits",
    "- PASSWORD=Harbor#42\n- URL=db://u:Harbor%2342@host",
    "PASSWORD: {{env:KEY}}\nURL: db://me:{{env:KEY}}@host",
    "PASSWORD: Harbor#42\nURL: db://me:Harbor%2342@host",
  ],
])("written as it must be there: %s", (_name, before, text, expected) => {
  const saved = [secretOf("Harbor#42", "{{env:KEY}}"), secretOf("-----KEY\nabc\n-----END", "{{env:PEM}}")]
  assert.equal(withOwnKeys(text, before, saved), expected)
  assert.throws(() => withOwnKeys('key: "{{env:PEM}}"', block, saved), "as $PEM")
})

test("a key with signs of the shell keeps its quotation marks", () => {
  const saved = [secretOf("Gx7;kq(9Lm", "{{env:KEY}}")]
  const write = (text: string) => withOwnKeys(text, "login -u shop:'Gx7;kq(9Lm'", saved)
  assert.equal(write("login --user 'shop:{{env:KEY}}'"), "login --user 'shop:Gx7;kq(9Lm'")
  assert.throws(() => write("login --user shop:{{env:KEY}}"), "Nothing was written")
})

test("a key that is spelled alike everywhere may move", () => {
  const saved = [secretOf("Vk7-blue-Harbor42", "{{env:KEY}}")]
  const moved = withOwnKeys("URL=db://u:{{env:KEY}}@host", "KEY=Vk7-blue-Harbor42", saved)
  assert.equal(moved, "URL=db://u:Vk7-blue-Harbor42@host")
})
