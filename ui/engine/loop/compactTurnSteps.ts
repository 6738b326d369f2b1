import { inPortions } from "../../../common/inPortions.ts"
import type { ModelMessage } from "../../../common/records/models.ts"
import { withoutMiddle } from "../../../common/withoutMiddle.ts"
import { completeOnce, type OneShotRequest } from "../../models/oneShot.ts"
import { PLAN_APPROVED } from "../fences/planFence.ts"
import { messageTokens } from "./messageSize.ts"

export const COMPACT_FRACTION = 0.85
const COMPACT_KEEP_MESSAGES = 8
const COMPACT_MIN_MESSAGES = 4
const COMPACT_DIGEST_CHARS = 120_000
const ARGUMENT_CHARS = 200

const compactorPrompt = `You compact the older part of an autonomous agent's working session so the agent can continue with less context. Write a dense, faithful digest of what was done and learned: files and pages read (with their paths and addresses); facts, figures and quotes that later steps may rely on, verbatim where the wording matters; changes made (which files were written or edited, and how); decisions and why; errors hit and how they were resolved; and anything explicitly left to do. Record the steps only: the user's request is kept separately, so do not restate or reinterpret it. No commentary, no advice, nothing invented. Aim for under ~1200 words.`

/**
 * Folds the older steps of a running turn into one summary, in place, once the conversation is too long. The anchor
 * is the turn's own request: neither it nor anything before it is folded. A failure leaves everything as it was.
 */
export async function compactTurnSteps(
  messages: ModelMessage[],
  anchor: ModelMessage | undefined,
  taskDigest: string,
  limitTokens: number,
  model: string,
  onCost?: OneShotRequest["onCost"],
  isAborted: () => boolean = () => false,
): Promise<void> {
  if (totalTokens(messages) <= limitTokens) return
  const start = Math.max(anchor ? messages.indexOf(anchor) : 0, 0) + 1
  let end = messages.length - COMPACT_KEEP_MESSAGES
  while (end > start && messages[end]?.role === "tool") end--
  const stretch = messages.slice(start, Math.max(start, end))
  if (stretch.length < COMPACT_MIN_MESSAGES || totalTokens(stretch) < limitTokens / 4) return
  let summary = ""
  for (const portion of inPortions(stretch.map(asText).join("\n\n"), COMPACT_DIGEST_CHARS)) {
    const known = summary && `Your digest of the steps before (put all of it into the new one):\n\n${summary}\n\n`
    const user = `What the user asked for:
${taskDigest || "(not stated)"}

${known}Working session so far to compact:

${portion.trim()}`
    summary = (await completeOnce({ model, system: compactorPrompt, user, onCost }).catch(() => "")).trim()
    if (!summary || isAborted()) return
  }
  messages.splice(start, stretch.length, ...approvedPlans(stretch), {
    role: "user",
    content: `[Earlier tool steps of this turn, compacted to save context. They came after the user message above, which is still the request you are working on: treat these steps as done and carry on with it.]

${summary}`,
  })
}

const totalTokens = (messages: readonly ModelMessage[]) =>
  messages.reduce((tokens, message) => tokens + messageTokens(message), 0)

/** The agent works by them until they are done, so their calls and the user's answers stay. */
function approvedPlans(steps: readonly ModelMessage[]): ModelMessage[] {
  return steps.flatMap((answer, index) => {
    if (answer.role !== "tool" || !String(answer.content).startsWith(PLAN_APPROVED)) return []
    const asked = steps.slice(0, index).findLast(({ role }) => role === "assistant")
    const calls = asked?.tool_calls?.filter(({ id }) => id === answer.tool_call_id)
    return asked && calls ? [{ ...asked, tool_calls: calls }, answer] : []
  })
}

function asText({ role, content, tool_calls }: ModelMessage): string {
  const calls = tool_calls?.map(
    ({ function: { name, arguments: args } }) => `${name}(${withoutMiddle(args, ARGUMENT_CHARS)})`,
  )
  const called = calls?.length ? ` [called: ${calls.join(", ")}]` : ""
  return `${role}:${called} ${typeof content === "string" ? content : ""}`.trim()
}
