import { Agent, FormData, fetch, type Response } from "undici"
import { recordOf, textOf } from "../common/json.ts"
import type { ModelKey } from "../common/records/localServer.ts"
import { Reply, Stream } from "./http.ts"
import { refuse } from "./refusals.ts"
import { type ModelRequest, ScriptedModel, type ScriptTurn } from "./scriptedModel.ts"

// A model may think for many minutes before its first byte; the caller ends what takes too long.
const agent = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 15_000 } })

const noKey =
  "No model key is set. Add an OpenRouter key in Settings → Connections → Model providers, or add another provider's key there and pick one of its models."

const refusedKey = "The model key was refused. Check it in Settings → Connections → Model providers."

/** For the short tasks that the server itself has. */
export const SMALL_MODEL = "anthropic/claude-haiku-4.5"

const transcriptionMs = 60_000

/** A recording as base64 text. */
export interface Clip {
  readonly audio: string
  readonly format: string
  readonly language: string | null
}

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
    const headers = { "content-type": "application/json", accept: "text/event-stream" }
    const body = JSON.stringify(forwardedBody(request.body, key))
    const answer = await send(key, "/chat/completions", headers, body, signal)
    const type = answer.headers.get("content-type") ?? "application/json"
    if (answer.ok) return new Reply(answer.status, new Stream(answer.body ?? nothing()), { "content-type": type })
    // 401 would make the application refresh its own sign-in.
    if (answer.status === 401) refuse(403, refusedKey)
    const retryAfter = answer.headers.get("retry-after")
    return new Reply(answer.status, await answer.text(), {
      "content-type": type,
      ...(retryAfter === null ? {} : { "retry-after": retryAfter }),
    })
  }

  /** The words of a recording. */
  async transcribe(clip: Clip, signal: AbortSignal): Promise<string> {
    if (this.script) return "Scripted dictation"
    const key = this.#keys.at(-1) ?? refuse(403, noKey)
    const form = new FormData()
    form.append("file", new Blob([Buffer.from(clip.audio, "base64")]), `clip.${clip.format}`)
    form.append("model", "whisper-1")
    if (clip.language) form.append("language", clip.language)
    const deadline = AbortSignal.any([signal, AbortSignal.timeout(transcriptionMs)])
    const answer = await send(key, "/audio/transcriptions", {}, form, deadline)
    if (answer.status === 404 || answer.status === 405) refuse(501, "This model key cannot transcribe speech.")
    if (answer.status === 401) refuse(403, refusedKey)
    const data = recordOf(await answer.json().catch(() => null))
    if (answer.ok) return textOf(data.text)
    return refuse(answer.status, textOf(recordOf(data.error).message) || "The recording could not be transcribed.")
  }
}

async function send(
  key: ModelKey,
  path: string,
  headers: Readonly<Record<string, string>>,
  body: string | FormData,
  signal: AbortSignal,
): Promise<Response> {
  const request = { method: "POST", headers: { ...key.headers, ...headers }, body, dispatcher: agent, signal }
  return fetch(key.base + path, request).catch(() => refuse(502, "The model provider could not be reached."))
}

/** The application's request in the words of the address that it goes to. */
function forwardedBody(body: Readonly<Record<string, unknown>>, key: ModelKey): Record<string, unknown> {
  const { vrel_skills, vrel_route_hint, ...known } = body
  const asked = { ...known, ...(key.model ? { model: key.model } : {}), stream_options: { include_usage: true } }
  if (isOpenRouter(key.base)) return { ...asked, usage: { include: true } }
  // Only a router of models knows these, and others refuse what they don't know.
  const { provider, plugins, max_tokens, ...plain } = asked as Record<string, unknown>
  return plain
}

const isOpenRouter = (base: string): boolean => /(^|\.)openrouter\.ai$/.test(new URL(base).hostname)

async function* nothing(): AsyncGenerator<string> {}
