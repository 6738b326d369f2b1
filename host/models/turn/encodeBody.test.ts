import { assert, test } from "vitest"
import { encodeBody } from "./encodeBody.ts"

test("a text that was cut inside a character is sent without the half", async () => {
  const half = "😀".slice(0, 1)
  const body = await encodeBody({ model: "m", messages: [{ content: `a${half}` }, { content: "😀" }] })
  assert.deepEqual(JSON.parse(await body.text()), { model: "m", messages: [{ content: "a\ufffd" }, { content: "😀" }] })
})
