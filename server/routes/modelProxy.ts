import type { Call, Reply, Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import type { ModelRequest } from "../scriptedModel.ts"

export const routes: readonly Route[] = [
  ["POST", "/v1/proxy/chat/completions", askModel, "guest"],
  ["POST", "/provider/chat/completions", (call) => askProvider(call, "chat"), "open"],
  ["POST", "/provider/responses", (call) => askProvider(call, "responses"), "open"],
]

function askModel(call: Call): Promise<Reply> {
  return call.services.models.chat(toModelRequest(call, "/v1/proxy/chat/completions"), call.signal)
}

/** Stands for the provider of a key of one's own. There is one only in tests. */
function askProvider(call: Call, protocol: "chat" | "responses"): Reply {
  const script = call.services.models.script ?? refuse(501, "This server does not offer that.")
  const path = protocol === "chat" ? "/provider/chat/completions" : "/provider/responses"
  return script.answer(protocol, toModelRequest(call, path), call.signal)
}

function toModelRequest({ headers, body }: Call, path: string): ModelRequest {
  const shown = Object.entries(headers).filter(([name]) => !/auth|key|token|cookie/.test(name))
  return { path, headers: Object.fromEntries(shown.map(([name, value]) => [name, String(value)])), body }
}
