import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, assert, beforeEach, test } from "vitest"
import { createCatalog } from "./modelCatalog.ts"
import { getOpenRouterModels, normalize } from "./orModels.ts"

const prices = {
  "gpt-5.6-sol": {
    mode: "responses",
    max_input_tokens: 400_000,
    input_cost_per_token: 0.00000125,
    supports_reasoning: true,
    supports_minimal_reasoning_effort: true,
    supports_high_reasoning_effort: false,
    supported_endpoints: ["/v1/responses"],
  },
  "openai/embedder": { mode: "embedding" },
}

let folder: string
let server: Server
let address: string
let asked: number
let body: string

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "pelmora-catalog-"))
  asked = 0
  body = JSON.stringify(prices)
  server = createServer((_request, response) => {
    asked++
    response.writeHead(body ? 200 : 503).end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
})
afterEach(() => {
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

const open = () => createCatalog({ file: () => join(folder, "catalog.json"), address })

test("a dated model finds the prices of its undated name, with the flags of its efforts", async () => {
  const catalog = open()
  await Promise.all([catalog.ready(), catalog.refresh()])
  assert.equal(asked, 1)
  assert.deepInclude(catalog.lookup("openai", "GPT-5.6-sol-2026-07-09"), {
    contextK: 400,
    inUsd: 1.25,
    efforts: ["minimal", "low", "medium"],
    endpoints: ["/v1/responses"],
    audioIn: null,
  })
  assert.isNull(catalog.lookup("openai", "embedder"))
  body = ""
  await catalog.refresh()
  assert.equal(open().size, 1)
})

test("an old list serves at once while a newer one is fetched", async () => {
  writeFileSync(join(folder, "catalog.json"), JSON.stringify({ fetchedAt: 1, models: { old: { efforts: [] } } }))
  const catalog = open()
  await catalog.ready()
  assert.equal(catalog.size, 1)
  assert.isNotNull(catalog.lookup("openai", "old"))
  await catalog.refresh()
  assert.equal(asked, 1)
  assert.isNull(catalog.lookup("openai", "old"))
})

const listed = [
  { id: "moonshotai/kimi-k3", efforts: ["High", "low", "extreme"] },
  { id: "one/shared", efforts: ["low"] },
  { id: "two/shared", efforts: ["high"] },
  { id: "one/agreed", efforts: ["low"] },
  { id: "two/agreed", efforts: ["low"] },
  { id: "x-ai/grok-9", efforts: ["max"] },
]

test.each([
  ["a host's tag does not change how a model reasons", "novita", "moonshotai/Kimi-K3-fp8", "low,high"],
  ["a vendor's own model is found under its name there", "xai", "grok-9", "max"],
  ["two vendors that disagree leave a name open", "groq", "shared", undefined],
  ["two that agree mean the same open model", "groq", "agreed:free", "low"],
])("%s", (_name, provider, id, expected) => {
  const catalog = createCatalog({ file: () => join(folder, "none.json"), address: null })
  catalog.setOrModels(listed)
  const facts = catalog.lookup(provider, id)
  assert.equal(facts?.efforts.join(), expected)
  assert.equal(facts?.reasoning, expected === undefined ? undefined : true)
})

test.each([
  [
    "a name tells its vendor",
    { id: "a/b", name: "Acme: Model B", pricing: { prompt: "0.000003", completion: "0" } },
    { name: "Model B", provider: "Acme", inUsd: 3, outUsd: undefined, reasoning: false, efforts: null },
  ],
  [
    "a parameter stands for the usual levels",
    { id: "a/b", supported_parameters: ["reasoning_effort"] },
    { name: "a/b", provider: "a", efforts: ["low", "medium", "high"], reasoningToggle: false },
  ],
  [
    "thinking without levels is a switch",
    { id: "b", reasoning: { mandatory: true }, architecture: { input_modalities: ["Audio"] } },
    { provider: "Other", reasoning: true, reasoningToggle: true, reasoningMandatory: true, audioIn: true },
  ],
])("in OpenRouter's list %s", (_name, entry, expected) => assert.deepInclude(normalize(entry), expected))

test("the last good list of OpenRouter serves without a network", async () => {
  const cache = join(folder, "or.json")
  assert.isNull(await getOpenRouterModels(null, cache))
  body = JSON.stringify({ data: [{ id: "a/b" }, {}] })
  assert.lengthOf((await getOpenRouterModels(address, cache)) ?? [], 1)
  body = ""
  assert.lengthOf((await getOpenRouterModels(address, cache)) ?? [], 1)
})
