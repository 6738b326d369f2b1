import { assert, test } from "vitest"
import type { AutoRoute, ChatMessage } from "../../common/records/chat.ts"
import type { ModelInfo } from "../../common/records/models.ts"
import { fakeModel } from "../../test/page/fakeModel.ts"
import { type RoutingRequest, routeAutoModel } from "./autoRouter.ts"
import { failoverModelsFor } from "./failover.ts"
import { featuredModels } from "./featuredModels.ts"

const request: RoutingRequest = {
  text: "hello",
  messages: [],
  attachmentCount: 0,
  needsAudio: false,
  models: featuredModels,
  orAllModels: [],
  codingModels: [],
  allowedModels: [],
}
const answer = (fields: object) => JSON.stringify({ model: "claude-sonnet-5", effort: "low", coding: false, ...fields })
const takes = (orSlug: string, audioIn: boolean): ModelInfo => ({
  id: orSlug,
  orSlug,
  provider: "",
  name: "",
  tier: 1,
  effort: [],
  audioIn,
})
const listed = featuredModels.flatMap(({ orSlug }) => (orSlug ? [takes(orSlug, orSlug.startsWith("google/"))] : []))
const coding = { codingModels: ["gpt-5-mini", "anthropic/claude-opus-5.5"] }

const routes: readonly [name: string, reply: string, route: AutoRoute, fields?: Partial<RoutingRequest>][] = [
  [
    "the router's choice counts",
    `Sure! ${answer({ model: "claude-opus-5-5", effort: "high", why: " hard case " })}`,
    { model: "claude-opus-5-5", effort: "high", why: "hard case" },
  ],
  ["a level that the model lacks is dropped", answer({ effort: "xhigh" }), { model: "claude-sonnet-5" }],
  [
    "a model outside the list",
    answer({ model: "mistral" }),
    { model: "claude-haiku-4-5", effort: "medium", fallback: true },
  ],
  ["no answer", "", { model: "claude-haiku-4-5", effort: "medium", fallback: true }],
  [
    "an allowlist",
    answer({}),
    { model: "gpt-5.5", effort: "medium", fallback: true },
    { allowedModels: [" OpenAI/GPT-5.5"] },
  ],
  ["an allowlist of others", "", { model: "x/Y", effort: "medium", fallback: true }, { allowedModels: ["", "x/Y"] }],
  [
    "a recording goes to a model that the live list calls listening",
    answer({}),
    { model: "gemini-3.1-pro", effort: "medium", fallback: true },
    { needsAudio: true, orAllModels: listed },
  ],
  [
    "easy work on software",
    answer({ coding: true }),
    { model: "gpt-5-mini", effort: "low", why: "team coding model" },
    coding,
  ],
  [
    "hard work on software",
    answer({ coding: true, effort: "max", why: "a bug" }),
    { model: "claude-opus-5-5", effort: "max", why: "a bug" },
    coding,
  ],
  ["only a real yes means software", answer({ coding: "true" }), { model: "claude-sonnet-5", effort: "low" }, coding],
]
for (const [name, reply, route, fields] of routes) {
  test(name, async () => {
    fakeModel([{ text: reply }])
    assert.deepEqual(await routeAutoModel({ ...request, ...fields }), route)
  })
}

test("the router sees the thread, the signals and the beginning of the message", async () => {
  const said = (role: ChatMessage["role"], text: string): ChatMessage => ({
    id: text,
    role,
    createdAt: 0,
    segments: [{ kind: "text", text }],
  })
  const { log } = fakeModel([{ text: "" }])
  await routeAutoModel({
    ...request,
    text: "z".repeat(5000),
    messages: [said("user", "first\n\nline"), said("assistant", "a".repeat(500)), said("user", "z")],
    attachmentCount: 1,
    needsAudio: true,
  })
  assert.equal(
    log[0]![1],
    `user: Conversation so far (most recent last):
User: first line
Assistant: ${"a".repeat(400)}…

Signals: 1 file attached to this message; one of them is a recording the model has to listen to.

Message to route:
${"z".repeat(1400)}`,
  )
})

test("another vendor takes over", () => {
  assert.deepEqual(failoverModelsFor("Anthropic/claude-sonnet-5"), ["openai/gpt-5.5"])
  assert.deepEqual(failoverModelsFor("google/gemini-3.1-pro-preview"), ["anthropic/claude-sonnet-4.6"])
})
