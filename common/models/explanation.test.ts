import { assert, test } from "vitest"
import { explanationIn, withoutKey } from "./explanation.ts"

test.each([
  ["OpenAI", '{"error":{"message":"No credit.","type":"x","code":null}}', "No credit."],
  ["Google", '[{"error":{"code":400,"message":"No credit.","status":"X"}}]', "No credit."],
  ["xAI", '{"code":"Client error","error":"No credit."}', "No credit."],
  ["the account's server", '{"detail":"No credit."}', "No credit."],
  [
    "Mistral",
    '{"detail":[{"type":"extra_forbidden","loc":["body","seed"],"msg":"Extra inputs are not permitted"}]}',
    "seed: Extra inputs are not permitted",
  ],
  ["Mistral, of a message", '{"object":"error","message":"Wrong role.","code":"3230"}', "Wrong role."],
  [
    "OpenRouter",
    '{"error":{"message":"Provider returned error","metadata":{"raw":"{\\"detail\\":\\"No credit.\\"}"}}}',
    "No credit.",
  ],
  [
    "a firewall",
    "<!DOCTYPE html><html><head><title>Attention Required!</title></head><body>…</body></html>",
    "a web page came back, “Attention Required!”",
  ],
  ["an unknown form", '{"reason":7}', ""],
  ["no JSON", "Bad gateway", ""],
])("the reason that %s gives", (_name, body, reason) => {
  assert.equal(explanationIn(body), reason)
})

test("a key is taken out of a sentence, and a mere word in its place is not", () => {
  const shown = (key: string) => withoutKey(`No ollama for ${key}.`, { Authorization: `Bearer ${key}` })
  assert.equal(shown("sk-0123456789"), "No ollama for ….")
  assert.equal(shown("ollama"), "No ollama for ollama.")
})
