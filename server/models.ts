import { Agent, fetch, type Response } from "undici"
import type { ModelKey } from "../common/records/localServer.ts"
import { Reply, Stream } from "./http.ts"
import { refuse } from "./refusals.ts"
import { type ModelRequest, ScriptedModel, type ScriptTurn } from "./scriptedModel.ts"

// A model may think for many minutes before its first byte; the caller ends what takes too long.
const agent = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 15_000 } })

const noKey =
  "No model key is set. Add an OpenRouter key in Settings → Connections → Model providers, or add another provider's key there and pick one of its models."

/** The models that stand behind this server: a script, or the address that an application handed over. */
export class Models {
  script: ScriptedModel | null = null
  readonly #keys: ModelKey[] = []

  constructor(script: readonly ScriptTurn[] | null, key: ModelKey | null) {
    if (script) this.script = new ScriptedModel(script)
    if (key) this.#keys.push(key)
  }

  /** Holds until the answered function is called. The newest key counts. */
  addKey(key: ModelKey): () => void {
    this.#keys.push(key)
    return () => this.#keys.splice(this.#keys.indexOf(key), 1)
  }

  get available(): boolean {
    return this.script !== null || this.#keys.length > 0
  }

  /** Answers a chat-completions request as the model does, its stream unchanged. */
  async chat(request: ModelRequest, signal: AbortSignal): Promise<Reply> {
    if (this.script) return this.script.answer("chat", request, signal)
    const key = this.#keys.at(-1) ?? refuse(403, noKey)
    const answer = await this.#send(key, "/chat/completions", forwardedBody(request.body, key), signal)
    const type = answer.headers.get("content-type") ?? "application/json"
    if (answer.ok) return new Reply(answer.status, new Stream(answer.body ?? nothing()), { "content-type": type })
    // 401 would make the application refresh its own sign-in.
    if (answer.status === 401) {
      refuse(403, "The model key was refused. Check it in Settings → Connections → Model providers.")
    }
    const retryAfter = answer.headers.get("retry-after")
    return new Reply(answer.status, await answer.text(), {
      "content-type": type,
      ...(retryAfter === null ? {} : { "retry-after": retryAfter }),
    })
  }

  async #send(key: ModelKey, path: string, body: object, signal: AbortSignal): Promise<Response> {
    try {
      return await fetch(key.base + path, {
        method: "POST",
        headers: { ...key.headers, "content-type": "application/json", accept: "text/event-stream" },
        body: JSON.stringify(body),
        dispatcher: agent,
        signal,
      })
    } catch {
      return refuse(502, "The model provider could not be reached.")
    }
  }
}

/** The application's request in the words of the address that it goes to. */
export function forwardedBody(body: Readonly<Record<string, unknown>>, key: ModelKey): Record<string, unknown> {
  const { vrel_skills, vrel_route_hint, ...known } = body
  const asked = { ...known, ...(key.model ? { model: key.model } : {}), stream_options: { include_usage: true } }
  if (isOpenRouter(key.base)) return { ...asked, usage: { include: true } }
  // Only a router of models knows these, and others refuse what they don't know.
  const { provider, plugins, max_tokens, ...plain } = asked as Record<string, unknown>
  return plain
}

const isOpenRouter = (base: string): boolean => /(^|\.)openrouter\.ai$/.test(new URL(base).hostname)

async function* nothing(): AsyncGenerator<string> {}
