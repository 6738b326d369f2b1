import { artifactCheckFailedMessage } from "../fences/artifactCheck.ts"
import {
  extractPlanFence,
  FENCE_ROUND_LIMIT,
  PLAN_FENCE,
  planFenceError,
  planProtocolError,
  stripPlanFences,
} from "../fences/planFence.ts"
import type { EngineRun } from "./engineRun.ts"
import { runPlanApproval } from "./planApproval.ts"
import type { WithheldArtifact } from "./showArtifacts.ts"

export const MAX_ARTIFACT_FIX_ROUNDS = 2

/** How many further rounds of each kind have followed the user's message. */
export interface FollowUpRounds {
  readonly _artifactFixRound: number
  readonly _fenceRound: number
}

/** What the model is told next, without the user having said anything. */
export interface FollowUp {
  readonly text: string
  readonly rounds: FollowUpRounds
}

/** Acts on the fenced blocks of a finished answer: interfaces are sent back to be mended, plans are put to the user. */
export async function followUpOf(
  run: EngineRun,
  withheld: readonly WithheldArtifact[],
  rounds: FollowUpRounds,
): Promise<FollowUp | null> {
  if (run.isAborted()) return null
  const failures = withheld.map(({ artifact, errors }) => `- "${artifact.title}": ${errors.join("; ")}`).join("\n")
  if (failures) {
    return {
      text: artifactCheckFailedMessage(failures),
      rounds: { ...rounds, _artifactFixRound: rounds._artifactFixRound + 1 },
    }
  }
  if (run.model.isPersonal || rounds._fenceRound >= FENCE_ROUND_LIMIT) return null
  const text = await answerPlanFence(run)
  return text && !run.isAborted() ? { text, rounds: { ...rounds, _fenceRound: rounds._fenceRound + 1 } } : null
}

/** A plan that was written as a fence instead of with the `plan` tool. Answers what the model is told, or "". */
async function answerPlanFence(run: EngineRun): Promise<string> {
  const segments = run.reply.segments()
  if (!segments.some((segment) => segment.kind === "text" && segment.text.includes(`\`\`\`${PLAN_FENCE}`))) return ""
  const { segments: rest, request } = extractPlanFence(segments)
  if (request) {
    run.reply.changeSegments(() => rest)
    return runPlanApproval(run, request)
  }
  const error = planFenceError(segments)
  if (!error) return ""
  run.reply.changeSegments(stripPlanFences)
  return planProtocolError(error, "tool")
}
