import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import { artifactCheckFailedMessage, checkReactArtifact } from "../fences/artifactCheck.ts"
import { extractArtifacts } from "../fences/artifactFences.ts"
import {
  extractPlanFence,
  FENCE_ROUND_LIMIT,
  PLAN_FENCE,
  planFenceError,
  planProtocolError,
  stripPlanFences,
} from "../fences/planFence.ts"
import { hasArtifactFence } from "../text/replyText.ts"
import type { EngineRun } from "./engineRun.ts"
import { runPlanApproval } from "./planApproval.ts"

const MAX_ARTIFACT_FIX_ROUNDS = 2

/** How many further rounds of each kind have followed the user's message. */
export interface FollowUpRounds {
  readonly artifactFixes: number
  readonly fences: number
}

/** What the model is told next, without the user having said anything. */
export interface FollowUp {
  readonly text: string
  readonly rounds: FollowUpRounds
}

/** Acts on the fenced blocks of a finished answer: interfaces are shown, plans are put to the user. */
export async function followUpOf(run: EngineRun, answer: string, rounds: FollowUpRounds): Promise<FollowUp | null> {
  const failures = hasArtifactFence(answer) ? await showArtifacts(run, answer, rounds) : ""
  if (run.isAborted()) return null
  if (failures) {
    return {
      text: artifactCheckFailedMessage(failures),
      rounds: { ...rounds, artifactFixes: rounds.artifactFixes + 1 },
    }
  }
  if (run.model.isPersonal || rounds.fences >= FENCE_ROUND_LIMIT) return null
  const text = await answerPlanFence(run)
  return text && !run.isAborted() ? { text, rounds: { ...rounds, fences: rounds.fences + 1 } } : null
}

/** Shows the artifacts of an answer. Answers one line for each that would not draw, and is therefore withheld. */
async function showArtifacts({ turn, reply }: EngineRun, answer: string, rounds: FollowUpRounds): Promise<string> {
  const { segments: parsed, artifacts } = extractArtifacts(answer)
  if (!artifacts.length) return ""
  const failed = new Map<string, string>()
  for (const { id, kind, title, source } of rounds.artifactFixes < MAX_ARTIFACT_FIX_ROUNDS ? artifacts : []) {
    const { ok, errors } = kind === "react" ? await checkReactArtifact(source) : { ok: true, errors: [] }
    if (!ok) failed.set(id, `- "${title}": ${errors.join("; ")}`)
  }
  const shown = parsed.filter((segment) => segment.kind !== "artifact" || !failed.has(segment.artifactId))
  reply.changeSegments((segments) => {
    const lastText = segments.findLastIndex(({ kind }) => kind === "text")
    return [...(lastText < 0 ? segments : segments.slice(0, lastText)), ...shown]
  })
  const drawn = artifacts.filter(({ id }) => !failed.has(id))
  const newest = drawn.at(-1)
  if (newest) {
    useAppStore.setState((state) => ({
      ...changeChat(state, turn.chatId, (chat) => ({ artifacts: [...chat.artifacts, ...drawn] })),
      ui: { ...state.ui, activeArtifactId: newest.id, artifactPanelOpen: true },
    }))
  }
  return [...failed.values()].join("\n")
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
