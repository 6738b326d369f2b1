import { parseByoModelId } from "../../common/models/byoModelId.ts"
import { smallModel } from "../../common/models/ownModels.ts"
import { type Answer, continueCutAnswer, wholeText } from "../../common/models/wholeAnswer.ts"
import type { EffortLevel, ModelMessage, ModelRequest } from "../../common/records/models.ts"
import { getBridge } from "../bridge.ts"
import { streamForTeam } from "./requestOrg.ts"

export interface OneShotRequest {
  readonly model: string
  readonly system: string
  readonly user: string
  readonly temperature?: number
  readonly effort?: EffortLevel
  readonly maxTokens?: number | undefined
  /** Hears what each answer has cost in dollars; undefined when nobody knows. */
  readonly onCost?: ((costUsd: number | undefined) => void) | undefined
  /** Called whenever something of the answer or of the thinking arrives. */
  readonly onProgress?: () => void
}

type RegisterCancel = (cancel: () => void) => void

const SMALL_MODEL = smallModel.slug
const DEFAULT_LIMIT_MS = 30_000

/**
 * One question without tools. `registerCancel` receives a function that ends the request, which then answers with the
 * text received so far. There is no time limit.
 */
export async function completeOnce(request: OneShotRequest, registerCancel?: RegisterCancel): Promise<string> {
  return (await completeLong(request, registerCancel)).text
}

/** The same for what takes the place of something longer. Fails when the answer is empty, cut off or cancelled. */
export async function completeWhole(request: OneShotRequest, registerCancel: RegisterCancel): Promise<string> {
  return wholeText(await completeLong(request, registerCancel))
}

/** The same with the reason for its end. An answer that the model's output limit has cut is continued. */
export async function completeLong(request: OneShotRequest, registerCancel?: RegisterCancel): Promise<Answer> {
  const body = bodyOf(request)
  const ask = (more: readonly ModelMessage[]) =>
    streamText(
      { ...body, messages: [...body.messages, ...more] },
      "Not running in the desktop app.",
      registerCancel,
      request,
    )
  const first = await ask([])
  // Whoever sets a limit wants no more.
  if (request.maxTokens) return first
  // Where the model's context is full, the rest is refused. What has arrived stays.
  return continueCutAnswer(first, (more) => ask(more).catch(() => ({ text: "", finishReason: null })))
}

/** The quick question of the application itself: a small model, and after the limit whatever text has arrived. */
export function quickComplete(
  system: string,
  user: string,
  model = SMALL_MODEL,
  limitMs = DEFAULT_LIMIT_MS,
  maxTokens?: number,
): Promise<string> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const answer = streamText(bodyOf({ model, system, user, maxTokens }), "no engine", (cancel) => {
    timer = setTimeout(cancel, limitMs)
  })
  return answer.then(({ text }) => text.trim()).finally(() => clearTimeout(timer))
}

function bodyOf({ model, system, user, temperature, effort, maxTokens }: OneShotRequest): ModelRequest {
  const ownKey = parseByoModelId(model)
  return {
    ...(ownKey ? { model: ownKey.model, byoGroup: ownKey.group } : { model }),
    messages: [
      { role: "system", content: system },
      { role: "user", content: user },
    ],
    tools: [],
    ...(temperature !== undefined ? { temperature } : {}),
    ...(effort ? { reasoning_effort: effort } : {}),
    ...(maxTokens ? { max_completion_tokens: maxTokens } : {}),
  }
}

function streamText(
  body: ModelRequest,
  absent: string,
  registerCancel: RegisterCancel | undefined,
  { onCost, onProgress }: Pick<OneShotRequest, "onCost" | "onProgress"> = {},
): Promise<Answer> {
  const aiStream = getBridge()?.aiStream
  if (!aiStream) return Promise.reject(new Error(absent))
  return new Promise((resolve, reject) => {
    let text = ""
    const stop = streamForTeam(aiStream, body, (event) => {
      if ((event.type === "done" || event.type === "spent") && event.usage) onCost?.(event.usage.cost)
      if (event.type === "text" || event.type === "reasoning") onProgress?.()
      if (event.type === "text") text += event.text
      else if (event.type === "done") resolve({ text: event.content || text, finishReason: event.finishReason })
      else if (event.type === "error") reject(new Error(event.error))
    })
    registerCancel?.(() => {
      resolve({ text, finishReason: null })
      void stop()
    })
  })
}
