import { assert, test } from "vitest"
import { HiddenText, secretOf, secretsOf, withoutSecrets } from "./hiddenText.ts"

const account = '{"type":"service","id":"0f1e/2d+3c","name":"Zoë"}'
const pem = "-----BEGIN KEY-----\nMIIEvQIB\nADANBgkq\n-----END KEY-----\n"
const password = 'C:\\new"<&>'
const secrets = [
  secretOf("0f1e/2d+3c", "{id}"),
  secretOf(account, "{account}"),
  secretOf(pem, "{pem}"),
  secretOf(password, "{password}"),
]

test.each([
  ["as it is, with another one in it", `a ${account} b`, "a {account} b"],
  ["in JSON", JSON.stringify({ account, pem }), '{"account":"{account}","pem":"{pem}\\n"}'],
  ["in JSON in JSON", JSON.stringify(JSON.stringify([account, password])), '"[\\"{account}\\",\\"{password}\\"]"'],
  ["in JSON of other languages", '0f1e\\/2d\\u002B3c C:\\\\new\\"\\u003c\\u0026\\u003e', "{id} {password}"],
  ["in an address", `?id=${encodeURIComponent("0f1e/2d+3c")}&b`, "?id={id}&b"],
  [
    "on one line, or with other line ends",
    `${pem.replaceAll("\n", " ")}${pem.replaceAll("\n", "\r\n")}`,
    "{pem} {pem}\r\n",
  ],
  ["where a part of it is coloured", "\u001b[1;31m0f1e/2d+\u001b[m\u001b[K3c", "\u001b[1;31m{id}"],
  ["but not what only resembles it", "-----BEGIN KEY-----\nMIIE 0f1e/2d 3c", "-----BEGIN KEY-----\nMIIE 0f1e/2d 3c"],
])("a secret is found %s", (_name, text, shown) => assert.equal(withoutSecrets(text, secrets), shown))

test.each([
  "Summer\\Breeze2026",
  "CORP\\svcbackup",
  "C:\\new\\table\\keys",
  "postgres://admin:S3cr%65tPass@db/x",
  "tok%41bcDEF0123456",
])("%s is found as it is, and in JSON", (value) =>
  assert.equal(withoutSecrets(`${value} ${JSON.stringify(value)}`, [secretOf(value, "-")]), '- "-"'),
)

test("a piece of a text shows nothing of a secret that reaches into it", () => {
  const text = `one ${pem}two`
  const hidden = new HiddenText(text, secrets)
  const lines = text.split("\n")
  const starts = lines.map((_line, index) => lines.slice(0, index).join("\n").length + (index && 1))
  assert.deepEqual(
    lines.map((line, index) => hidden.slice(starts[index]!, starts[index]! + line.length)),
    ["one {pem}", "{pem}", "{pem}", "{pem}", "two"],
  )
  assert.equal(hidden.slice(0, 10), "one {pem}")
})

test("a long secret of any characters is found, and a short one only as it is", () => {
  for (const part of ['"', "é", "\na", "/a", "%"]) {
    const value = `x${part.repeat(10_000)}y`
    assert.equal(withoutSecrets(JSON.stringify([value]), [secretOf(value, "-")]), '["-"]')
  }
  assert.equal(withoutSecrets("a\\ a", [secretOf("a\\", "-")]), "- a")
})

test("what is left of a long key after it was cut, broken or taken for markup is hidden as well", () => {
  const key = "sk-ant-api03-Qx7Lm2Rt9Vb4_Nc8Wz1Ky6Hd3Gf5Js0Pa"
  const token = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl"
  const shop = "https://shop.example.com/orders-and-returns?key=Vk7"
  const base = "postgres://shop:8sKdL2mQx9Za@ep-dark-a5h8w2ks9.example.com/shop"
  const robot = {
    type: "robot",
    key: "-----BEGIN KEY-----\nMIIEvQIBADANBgkqhkiG\n9w0BAQEFAASCBKcwggSj\n-----END KEY-----\n",
  }
  const saved = Object.entries({ key, token, shop, base, robot: JSON.stringify(robot) }).map(([name, value]) =>
    secretOf(value, `{${name}}`),
  )
  for (const [text, shown] of [
    [`It is ${key.slice(0, 30)}… until June.`, "It is {key}… until June."],
    [`KEY=${key.slice(0, 30)}\nPORT=1`, "KEY={key}\nPORT=1"],
    [`KEY=${key.slice(0, 30)}>\nPORT=1`, "KEY={key}>\nPORT=1"],
    [`KEY=${key.slice(0, 24)}\n${key.slice(24)}.`, "KEY={key}."],
    [JSON.stringify(`a\n${key.replace("_", "")}`), '"a\\n{key}"'],
    [JSON.stringify(`${key.slice(0, 24)}\n${key.slice(24)}`), '"{key}"'],
    [JSON.stringify(robot, null, 2), '{\n  "{robot}-----\\n"\n}'],
    [
      `{\n  type: 'robot',\n  key: '${robot.key.replaceAll("\n", "\\n' +\n      '")}'\n}`,
      "{\n  {robot}-----\\n' +\n      ''\n}",
    ],
    ["connect to ep-dark-a5h8w2ks9.example.com", "connect to ep-dark-a5h8w2ks9.example.com"],
    ["by eyJhbGciOiJIUzI1NiJ9", "by eyJhbGciOiJIUzI1NiJ9"],
    ["eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIyIn0.b3RoZXI", "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIyIn0.b3RoZXI"],
    ["orders-and-returns, shop.example.com", "orders-and-returns, shop.example.com"],
  ] as const)
    assert.equal(withoutSecrets(text, saved), shown)
})

test.each([
  [
    "postgres://shop:a%26Vk7mQ2x@db.example/shop",
    "postgres://shop:a%26Vk7mQ2x@db.example/test",
    "postgres://shop:-@db.example/test",
  ],
  ["postgres://shop:a%26Vk7mQ2x@db.example/shop", "shop, a&Vk7mQ2x, db.example", "shop, -, db.example"],
  ["redis://:Vk7mQ2xR@a:1,redis://:t9ZpVk7m@b:1", "Vk7mQ2xR t9ZpVk7m a:1", "- - a:1"],
  ["https://chat.example/hooks/catch/4711081/ab1c/", "POST /hooks/catch/4711081/ab1c/ HTTP/1.1", "POST - HTTP/1.1"],
  ["host=db password=Vk7mQ2xR dbname=shop", "db, Vk7mQ2xR", "db, -"],
  ['Login username="shop" password="Vk7mQ2xR";', "shop: Vk7mQ2xR", "shop: -"],
  ['{"user":"a@db.example","pass":"Vk7mQ2xR"}', "a@db.example, Vk7mQ2xR", "a@db.example, -"],
  ["https://chat.example/services/T02AB/x8Gh2kLq", "POST /services/T02AB/x8Gh2kLq HTTP/1.1", "POST - HTTP/1.1"],
  [
    "https://maps.example/v1/find?key=x8Gh2kLq",
    "{ path: '/v1/find', key: 'x8Gh2kLq' }",
    "{ path: '/v1/find', key: '-' }",
  ],
  ["Server=db.example;Password=a&Vk7mQ2x;Encrypt=True", "db.example: a&Vk7mQ2x", "db.example: -"],
  ["sk_live_51H8x", `Authorization: Basic ${btoa("sk_live_51H8x:")}`, "Authorization: Basic -"],
])("of %s, %s shows nothing secret", (value, text, shown) =>
  assert.equal(withoutSecrets(text, secretsOf(value, "-")), shown),
)

test("a key of several lines is known by what stands between its first and last, also with numbers or names before each", () => {
  const inner = ["MIIEvQIBADANBgkqhkiG", "9w0BAQEFAASCBKcwggSj"]
  for (const [kind, ...headers] of [["KEY"], ["RSA PRIVATE KEY", "Proc-Type: 4"], ["PGP PRIVATE KEY BLOCK", ""]]) {
    const [first, last] = [
      [`-----BEGIN ${kind}-----`, ...headers],
      [`-----END ${kind}-----`, "b"],
    ]
    const saved = [secretOf([...first, ...inner, ...last.slice(0, 1)].join("\n"), "{key}")]
    if (!headers[0]) assert.equal(withoutSecrets(`a ${inner.join("")} b`, saved), "a {key} b")
    for (const head of ["7\t", "a/b1.pem:12:", "web-1  | ", "[api] "]) {
      const shown = withoutSecrets([...first, ...inner, ...last].map((line) => head + line).join("\n"), saved)
      assert.equal(shown, [...first, "{key}", "{key}", ...last].map((line) => head + line).join("\n"))
    }
  }
})
