import { workingModel } from "../../../common/models/ownModels.ts"
import { assistantMessage } from "../../../common/models/toolRound.ts"
import type { CompletionResult, ModelMessage } from "../../../common/records/models.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { failoverModelsFor } from "../../models/failover.ts"
import { useAppStore } from "../../state/store.ts"
import { conciergePrompt } from "./conciergePrompt.ts"
import { CONCIERGE_TOOLS, runWelcomeTool, type WelcomeActions } from "./conciergeTools.ts"
import { actOnAnswers, runScriptedWelcome } from "./runScriptedWelcome.ts"

export interface WelcomeCallbacks {
  /** More of the visible reply. */
  readonly onText: (text: string) => void
  /** A tool runs, or the model is still writing its call. */
  readonly onToolStart: (name: string) => void
  /** Gets the function that ends what runs just now. */
  readonly registerCancel: (cancel: () => void) => void
}

const ONBOARDING_MODEL = workingModel.slug
const WELCOME_MAX_PASSES = 5
const QUESTIONS = 3

/**
 * Answers the newest message of the history, which it continues, and does to the workspace what the conversation brings
 * about. Fails with a sentence for the person.
 */
export async function runWelcomeConversation(
  history: ModelMessage[],
  actions: WelcomeActions,
  callbacks: WelcomeCallbacks,
  { hasAccount }: { readonly hasAccount: boolean },
): Promise<void> {
  if (!hasAppBridge() || (await isServerWithoutModels())) return runScriptedWelcome(history, actions, callbacks)
  const run = { isCancelled: false }
  const system: ModelMessage = {
    role: "system",
    content: conciergePrompt(hasAccount, useAppStore.getState().serverOffers),
  }
  for (let pass = 0; pass < WELCOME_MAX_PASSES && !run.isCancelled; pass++) {
    const { content, toolCalls, notes } = await streamWelcomeReply([system, ...history], callbacks, run)
    if (run.isCancelled) return
    history.push(assistantMessage(content, toolCalls, notes))
    if (toolCalls.length === 0) return leadOn(history, actions)
    let isFinished = false
    for (const call of toolCalls) {
      callbacks.onToolStart(call.name)
      const { result, finished } = runWelcomeTool(call, actions)
      history.push({ role: "tool", tool_call_id: call.id, content: result })
      isFinished ||= finished
    }
    if (isFinished) return
    if (content) callbacks.onText("\n\n")
  }
}

/** A model that can't call tools asks all its questions, and would then leave the person where they are. */
function leadOn(history: readonly ModelMessage[], actions: WelcomeActions): void {
  const answers = history.flatMap(({ role, content }) => (role === "user" ? [String(content)] : []))
  const onlyTalks = history.every(({ role }) => role !== "tool")
  if (onlyTalks && answers.length >= QUESTIONS) actOnAnswers(answers, actions)
}

async function isServerWithoutModels(): Promise<boolean> {
  await useAppStore.getState().refreshServerOffers()
  return useAppStore.getState().serverHasModels === false
}

function streamWelcomeReply(
  messages: ModelMessage[],
  { onText, onToolStart, registerCancel }: WelcomeCallbacks,
  run: { isCancelled: boolean },
): Promise<Pick<CompletionResult, "content" | "toolCalls" | "notes">> {
  const aiStream = getBridge()?.aiStream
  if (!aiStream) return Promise.reject(new Error("The engine bridge is unavailable."))
  const request = {
    model: ONBOARDING_MODEL,
    messages,
    tools: CONCIERGE_TOOLS,
    reasoning_effort: "low",
    fallbackModels: failoverModelsFor(ONBOARDING_MODEL),
  } as const
  return new Promise((resolve, reject) => {
    const stop = aiStream(request, (event) => {
      if (run.isCancelled) return
      if (event.type === "text") onText(event.text)
      else if (event.type === "tool_stream") onToolStart(event.name)
      else if (event.type === "done") resolve(event)
      else if (event.type === "error") reject(new Error(event.error))
    })
    registerCancel(() => {
      run.isCancelled = true
      resolve({ content: "", toolCalls: [], notes: {} })
      stop()
    })
  })
}
