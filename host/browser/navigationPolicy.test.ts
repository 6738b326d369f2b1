import { assert, test } from "vitest"
import { normalizeKey } from "./input.ts"
import { assertNavigable, isAllowedUrlSync } from "./navigationPolicy.ts"

const names: Record<string, readonly string[]> = {
  "public.test": ["93.184.216.34", "2606:2800::1"],
  "inside.test": ["93.184.216.34", "10.0.0.5"],
  "rebound.test": ["127.0.0.1"],
}
const resolve = async (host: string) => {
  const found = names[host]
  if (!found) throw new Error(`${host} was looked up`)
  return found
}

const addresses: readonly [url: string, opens: string][] = [
  ["http://LOCALHOST:3000/", "http://localhost:3000/"],
  ["http://app.localhost/x", "http://app.localhost/x"],
  ["http://[::1]:5173/", "http://[::1]:5173/"],
  ["http://0.0.0.0:8000/", "http://0.0.0.0:8000/"],
  ["http://0x7f.1/", "http://127.0.0.1/"],
  ["http://172.15.0.1/", "http://172.15.0.1/"],
  ["http://100.128.0.1/", "http://100.128.0.1/"],
  ["https://public.test/a b", "https://public.test/a%20b"],
  ["localhost", "Not a valid URL."],
  ["file:///etc/passwd", 'Only http:// and https:// can be opened (got "file:")'],
  ["ws://localhost/", '(got "ws:")'],
  ["http://inside.test/", 'Refusing to open "inside.test": it resolves to a private or loopback address (10.0.0.5).'],
  ["http://rebound.test/", "(127.0.0.1)"],
  ["http://unknown.test/", 'Could not resolve host "unknown.test".'],
  ...[
    "http://169.254.169.254/",
    "http://10.1.2.3/",
    "http://172.20.0.1/",
    "http://100.100.0.1/",
    "http://192.168.1.1/",
    "http://3232235777/",
    "http://[fd00::1]/",
    "http://[fe80::1]/",
    "http://[::ffff:10.0.0.1]/",
    "http://192.168.example.com/",
  ].map((url) => [url, "Refusing to open a private, link-local or cloud-metadata address."] as const),
] as [string, string][]
test.each(addresses)("%s: %s", async (url, expected) => {
  const answer = await assertNavigable(url, resolve).catch((error) => error.message)
  if (expected.startsWith("http")) assert.equal(answer, expected)
  else assert.include(answer, expected)
})

test.each([
  ["wss://public.test/live", true],
  ["http://127.0.0.1:9/", true],
  ["http://192.168.0.10/x.png", false],
  ["ftp://public.test/", false],
  ["nonsense", false],
])("a page's own request to %s: %s", (url, isAllowed) => assert.equal(isAllowedUrlSync(url), isAllowed))

test.each([
  ["ctrl+a", "control+a"],
  ["Shift + Cmd + Z", "shift+meta+Z"],
  ["ArrowDown", "Down"],
  ["f5", "F5"],
  ["+", "+"],
  ["ctrl", "ctrl"],
  ["constructor", "constructor"],
  ["", ""],
])("the key %s is %s", (spec, expected) => {
  const { key, modifiers } = normalizeKey(spec)
  assert.equal([...modifiers, key].join("+"), expected)
})
