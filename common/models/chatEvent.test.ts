import { assert, test } from "vitest"
import type { JsonRecord } from "../json.ts"
import { chatEventReader } from "./chatEvent.ts"

const piece = (delta: object, finish: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason: finish }],
})
const thought = (text: string) => ({ type: "thinking", thinking: [{ type: "text", text }] })
const inPieces = (text: string, length: number) =>
  (text.match(new RegExp(`[^]{1,${length}}`, "g")) ?? []).map((content) => piece({ content }))

/** What a provider streams, and the answer, the thinking and the end that a reader has to see. */
type Answer = readonly [name: string, events: readonly JsonRecord[], text: string, thinking?: string, finish?: string]

const answers: readonly Answer[] = [
  ["OpenAI", [piece({ role: "assistant", content: "" }), piece({ content: "Yes." }), piece({}, "stop")], "Yes."],
  [
    "Mistral, whose last thoughts come with the first words of the answer",
    [
      piece({ content: [thought("Hm, ")] }),
      piece({ content: [thought("wait."), { type: "text", text: "No, do not " }] }),
      piece({ content: "delete the folder." }),
      piece({ content: "" }, "stop"),
    ],
    "No, do not delete the folder.",
    "Hm, wait.",
  ],
  [
    "DeepSeek, Moonshot, Z.AI, Qwen, xAI",
    [piece({ content: null, reasoning_content: "Hm." }), piece({ content: "Yes." }), piece({}, "stop")],
    "Yes.",
    "Hm.",
  ],
  [
    "OpenRouter, which sends the thinking under two names",
    [piece({ content: "", reasoning: "Hm.", reasoning_content: "Hm." }), piece({ content: "Yes." }, "stop")],
    "Yes.",
    "Hm.",
  ],
  ...[1, 3, 100].map(
    (length): Answer => [
      `MiniMax, ${length} characters at a time`,
      [...inPieces("<think>\nBe < polite.\n</think>\n\nGood <b>morning</b>.", length), piece({}, "stop")],
      "Good <b>morning</b>.",
      "\nBe < polite.\n",
    ],
  ),
  ["an answer about the tag", [...inPieces("Use <think> for it.", 4), piece({}, "stop")], "Use <think> for it."],
  ...["<think> is a tag.", "<think>: a tag that models write."].map(
    (text): Answer => [
      `an answer that begins with the tag: ${text}`,
      [...inPieces(text, 4), piece({}, "stop")],
      text,
      text.startsWith("<think> ") ? "" : text.slice("<think>".length),
    ],
  ),
  [
    "OpenAI's refusal",
    [piece({ refusal: "I can't " }), piece({ refusal: "help." }), piece({}, "stop")],
    "I can't help.",
  ],
  ["an answer that is the beginning of the tag", [piece({ content: "<" }), piece({}, "stop")], "<"],
  ["an answer cut while it thinks", [piece({ content: "<think>Hm <" }), piece({}, "length")], "", "Hm <", "length"],
  ["Mistral's end of the context", [piece({ content: "Half" }, "model_length")], "Half", "", "length"],
  ["Z.AI's filter", [piece({ content: "Half" }, "sensitive")], "Half", "", "content_filter"],
  ["DeepSeek's machine giving out", [piece({ content: "Half" }, "insufficient_system_resource")], "Half", "", ""],
]

for (const [name, events, text, thinking = "", finish = "stop"] of answers) {
  test(name, () => {
    const read = events.map(chatEventReader())
    assert.equal(read.map((event) => event.text).join(""), text)
    assert.equal(read.map((event) => event.thinking).join(""), thinking)
    assert.equal(read.at(-1)?.finishReason, finish)
  })
}

const usage = { prompt_tokens: 19, completion_tokens: 13 }

test.each([
  ["OpenAI", { choices: [], usage }],
  ["Moonshot", { choices: [{ delta: {}, finish_reason: "stop", usage }] }],
  ["Groq", { choices: [{ delta: {}, finish_reason: "stop" }], x_groq: { id: "req_1", usage } }],
])("the usage of %s", (_name, event) => {
  assert.equal(chatEventReader()(event).usage, usage)
})

const failures: readonly (readonly [name: string, event: JsonRecord, status: number, message: string])[] = [
  [
    "a word for the status",
    { error: { code: "server_error", message: "Out of memory." }, ...piece({ content: "" }, "error") },
    500,
    "Out of memory.",
  ],
  ["a status", { error: { code: 429, message: "Slow down." } }, 429, "Slow down."],
  ["Groq's status", { error: { message: "Failed.", type: "x", status_code: 503 } }, 503, "Failed."],
  [
    "a conversation that is too long",
    { error: { code: "server_error", message: "This model's maximum context length is 8192 tokens." } },
    400,
    "This model's maximum context length is 8192 tokens.",
  ],
  [
    "the provider's sentence behind the router's",
    {
      error: {
        code: 400,
        message: "Provider returned error",
        metadata: { provider_name: "X", raw: '{"error":{"message":"prompt is too long"}}' },
      },
    },
    400,
    "prompt is too long",
  ],
  [
    "MiniMax's own number",
    { choices: null, base_resp: { status_code: 1008, status_msg: "insufficient balance" } },
    400,
    "insufficient balance",
  ],
  ["Groq's own field", { ...piece({}), x_groq: { error: "Over capacity" } }, 500, "Over capacity"],
  ["a bare sentence", { error: "Model is loading" }, 500, "Model is loading"],
  ["an event that is the error", { object: "error", message: "Bad input", code: 3000 }, 500, "Bad input"],
]

test.each(failures)("a failure reported with %s", (_name, event, status, message) => {
  assert.deepEqual(chatEventReader()(event).failure, { status, message })
})
