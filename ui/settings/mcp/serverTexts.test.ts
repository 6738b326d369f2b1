import { assert, test } from "vitest"
import { classifyMcpError, formatEnvLines, parseEnvLines, parseHeaderLines, parseToolAllowList } from "./serverTexts.ts"

test("lines become names and values, and back", () => {
  assert.deepEqual(parseEnvLines(" # note\n=x\nno sign\nA = 1\nB=x=y\nA=2"), { A: "2", B: "x=y" })
  assert.deepEqual(parseHeaderLines("Authorization: Bearer a:b"), { Authorization: "Bearer a:b" })
  assert.isUndefined(parseEnvLines("\n#"))
  assert.equal(formatEnvLines({ A: "1", B: "2" }), "A=1\nB=2")
  assert.deepEqual(parseToolAllowList(" read, ,write "), ["read", "write"])
  assert.isUndefined(parseToolAllowList(" , "))
})

const errors = [
  ["HTTP 401: not found", /refused the token/],
  ["Forbidden", /refused the token/],
  ["Request timed-out", /Timed out/],
  ["spawn npx ENOENT", /Command not found/],
  ["sh: foo: not found", /Command not found/],
  ["404 not found", null],
  ["port 4010 is busy", null],
] as const

test.each(errors)("what to do about “%s”", (message, expected) => {
  const headline = classifyMcpError(message)
  if (expected) assert.match(headline ?? "", expected)
  else assert.isNull(headline)
})
