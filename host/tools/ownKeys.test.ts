import { assert, test } from "vitest"
import { HandedOut } from "../credentials/handedOut.ts"
import { withoutSecrets } from "../credentials/hiddenText.ts"
import { withKeysIn } from "./ownKeys.ts"

const saved = new HandedOut((name) => `{{env:${name}}}`)
saved.add("sk_old_4eC39HqLyj", "KEY")
saved.add("sk_new_WDarjtT1zd", "KEY")
saved.add("postgres://shop:p%40ss%2FW0rd19x@db/shop", "URL")
saved.add("-----KEY\nMIIEvQIBADANBgkqhkiG9w0BAQEF\n-----END", "PEM")
const { secrets } = saved

/** What a model reads of the file, changes, and writes; and what then stands in the file. */
test.each<[name: string, file: string, change: (shown: string) => string, written: string]>([
  [
    "a setting that is renamed, and a value that gets quotation marks",
    "PASSWORD=p@ss/W0rd19x\nA=1",
    (shown) => shown.replace(/^PASSWORD=(.*)$/m, 'DB_PASSWORD: "$1"'),
    'DB_PASSWORD: "p@ss/W0rd19x"\nA=1',
  ],
  [
    "a password in two spellings, and the whole address",
    "A=p@ss/W0rd19x\nB=postgres://me:p%40ss%2FW0rd19x@db/test\nC=postgres://shop:p%40ss%2FW0rd19x@db/shop",
    (shown) => shown.split("\n").reverse().join("\n"),
    "C=postgres://shop:p%40ss%2FW0rd19x@db/shop\nB=postgres://me:p%40ss%2FW0rd19x@db/test\nA=p@ss/W0rd19x",
  ],
  [
    "an old and a new key",
    "K=sk_new_WDarjtT1zd\n# K=sk_old_4eC39HqLyj",
    (shown) => `PORT=1\n${shown}`,
    "PORT=1\nK=sk_new_WDarjtT1zd\n# K=sk_old_4eC39HqLyj",
  ],
  [
    "an old key that was read before it was replaced",
    "K=sk_old_4eC39HqLyj",
    () => "PORT=1\nK={{env:KEY}}",
    "PORT=1\nK=sk_old_4eC39HqLyj",
  ],
  [
    "a long key that is indented anew",
    "key: |\r\n  -----KEY\r\n  MIIEvQIBADANBgkqhkiG9w0BAQEF\r\n  -----END",
    (shown) => shown.replaceAll("\r\n  ", "\n"),
    "key: |\n-----KEY\nMIIEvQIBADANBgkqhkiG9w0BAQEF\n-----END",
  ],
  ["a file without the key", "K=", () => "K={{env:KEY}}", "K={{env:KEY}}"],
])("what a file held stays in it: %s", (_name, file, change, written) => {
  const shown = withoutSecrets(file, secrets)
  assert.notMatch(shown, /sk_|W0rd|MIIE/)
  assert.equal(withKeysIn(file, { text: change(shown) }, secrets).meant.text, written)
})

test("a new reference is told of", () => {
  assert.equal(withKeysIn("K=sk_new_WDarjtT1zd", "K={{env:KEY}}", secrets).note, "")
  assert.include(withKeysIn("", "K={{env:URL password}}", secrets).note, "which is given $URL. That is the whole value")
})
