import { explanationIn, withoutKey } from "../../../common/models/explanation.ts"
import { httpFetch } from "../../http.ts"
import { encodeBody } from "./encodeBody.ts"
import { buildBody, type SendOptions } from "./requestBody.ts"
import type { TurnRequest } from "./turnRequest.ts"

export interface Accepted {
  readonly kind: "accepted"
  readonly body: AsyncIterable<Uint8Array>
  readonly sentAt: number
}

export interface Refusal {
  readonly kind: "refused"
  readonly status: number
  /** The whole body. */
  readonly text: string
  /** The endpoint's explanation in it. */
  readonly detail: string
  readonly retryAfterMs: number | undefined
}

/** Sends the request once, to the server's proxy or to the provider of the user's own key. */
export async function postTurn(
  request: TurnRequest,
  send: SendOptions,
  signal: AbortSignal,
): Promise<Accepted | Refusal> {
  const sentAt = Date.now()
  const response = await httpFetch(addressOf(request, send), {
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "text/event-stream", ...credentialsOf(request) },
    body: await encodeBody(buildBody(request, send)),
    signal,
  })
  if (response.ok) return { kind: "accepted", body: response.body ?? noBytes(), sentAt }
  const text = withoutKey(await response.text().catch(() => ""), credentialsOf(request))
  const retryAfterS = Number(response.headers.get("retry-after"))
  return {
    kind: "refused",
    status: response.status,
    text,
    detail: explanationIn(text) || text,
    retryAfterMs: retryAfterS > 0 ? retryAfterS * 1000 : undefined,
  }
}

function addressOf({ byo, apiBase }: TurnRequest, { responses }: SendOptions): string {
  if (!byo) return `${apiBase}/v1/proxy/chat/completions`
  return `${byo.base}/${responses ? "responses" : "chat/completions"}`
}

export function credentialsOf({ byo, accessToken, orgId }: TurnRequest): Readonly<Record<string, string>> {
  if (byo) return byo.headers
  return { Authorization: `Bearer ${accessToken}`, ...(orgId ? { "X-Org-Id": orgId } : {}) }
}

async function* noBytes(): AsyncGenerator<Uint8Array> {}
