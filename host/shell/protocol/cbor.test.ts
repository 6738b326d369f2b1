import { PassThrough } from "node:stream"
import { assert, test } from "vitest"
import { encodeMessage, readMessages } from "./cbor.ts"

test("messages arrive whole, however the pipe cuts them", async () => {
  const first = {
    id: 1,
    params: {
      texts: ["", "é 日本 🙂", "x".repeat(70_000)],
      numbers: [0, 23, 24, 256, 65_536, 2 ** 31, 2 ** 53, -1, -300, 0.1, -1e300],
      flags: [true, false, null],
      bytes: Buffer.from([0, 255, 216]),
      ["__proto__"]: { empty: {}, list: [[]] },
    },
  }
  const bytes = Buffer.concat([encodeMessage({ ...first, absent: undefined }), encodeMessage({ id: 2 })])
  for (const size of [1, 7, 4096, bytes.length]) {
    const pipe = new PassThrough()
    const found: unknown[] = []
    readMessages(pipe, (message) => found.push(message))
    const step = size === 1 ? Math.ceil(bytes.length / 500) : size // a byte at a time would take long
    for (let at = 0; at < bytes.length; at += step) {
      pipe.write(bytes.subarray(at, at + step))
      if (size !== bytes.length) await new Promise(setImmediate)
    }
    await new Promise((resolve) => pipe.end().once("end", resolve).resume())
    assert.deepEqual(found, [first, { id: 2 }])
  }
})

test("the browser's own forms are read", () => {
  const pipe = new PassThrough()
  const found: unknown[] = []
  readMessages(pipe, (message) => found.push(message))
  // {"ä": "→"}: a key in UTF-8, text as UTF-16 in a byte string.
  pipe.write(Buffer.from("d8185a00000008bf62c3a4429221ff", "hex").subarray(0, 15))
  pipe.read(0)
  return new Promise<void>((resolve) => setImmediate(resolve)).then(() => assert.deepEqual(found, [{ ä: "→" }]))
})
