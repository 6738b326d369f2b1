import type { ModelMessage } from "../../common/records/models.ts"
import { completeWhole } from "../completion.ts"
import { optionalText, text } from "../fields.ts"
import type { Call, Reply, Route } from "../http.ts"
import { SMALL_MODEL } from "../models.ts"
import { refuse } from "../refusals.ts"
import type { ModelRequest } from "../scriptedModel.ts"

export const routes: readonly Route[] = [
  ["POST", "/v1/proxy/chat/completions", askModel, "guest"],
  ["POST", "/v1/proxy/audio/transcriptions", transcribe],
  ["POST", "/v1/humanizer/rewrite", rewrite],
  ["GET", "/provider/models", listPlayedModels, "open"],
  ["POST", "/provider/chat/completions", (call) => askProvider(call, "chat"), "open"],
  ["POST", "/provider/responses", (call) => askProvider(call, "responses"), "open"],
]

function askModel(call: Call): Promise<Reply> {
  return call.services.models.chat(toModelRequest(call, "/v1/proxy/chat/completions"), call.signal, true)
}

async function transcribe({ services, body, signal }: Call): Promise<unknown> {
  const format = text(body, "format", { max: 10 }).replace(/\W/g, "")
  const clip = { audio: text(body, "audio", { min: 1 }), format, language: optionalText(body, "language") }
  return { text: await services.models.transcribe(clip, signal) }
}

const rewriting =
  "Rewrite the user's text so that it reads as if a person had written it: plain words, varied sentences, no clichés. Keep its language, its form and every fact of the original. Answer with the rewritten text alone."

async function rewrite({ services, body, signal }: Call): Promise<unknown> {
  const messages: ModelMessage[] = [
    { role: "system", content: `${rewriting}\n\nThe original:\n${text(body, "original")}` },
    { role: "user", content: text(body, "text", { min: 1 }) },
  ]
  const temperature = typeof body.temperature === "number" ? { temperature: body.temperature } : {}
  return { text: await completeWhole(services.models, { model: SMALL_MODEL, messages, ...temperature }, signal) }
}

/** Stands for the provider of a key of one's own. There is one only in tests. */
function askProvider(call: Call, protocol: "chat" | "responses"): Reply {
  const script = call.services.models.script ?? refuse(501, "This server does not offer that.")
  const path = protocol === "chat" ? "/provider/chat/completions" : "/provider/responses"
  return script.answer(protocol, toModelRequest(call, path), call.signal)
}

/** Each provider's own models are among them, and one that is not for chats. */
function listPlayedModels({ services }: Call): unknown {
  if (!services.models.script) refuse(501, "This server does not offer that.")
  const ids = ["gpt-5.4-mini", "gpt-5.5", "text-embedding-3-small", "claude-sonnet-5", "gemini-3.1-pro"]
  return { data: ids.map((id) => ({ id })) }
}

function toModelRequest({ headers, body }: Call, path: string): ModelRequest {
  const shown = Object.entries(headers).filter(([name]) => !/auth|key|token|cookie/.test(name))
  return { path, headers: Object.fromEntries(shown.map(([name, value]) => [name, String(value)])), body }
}
