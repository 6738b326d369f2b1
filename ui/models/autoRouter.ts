import { countOf } from "../../common/countOf.ts"
import { extractJsonObject, textOf } from "../../common/json.ts"
import { smallModel, workingModel } from "../../common/models/ownModels.ts"
import type { AutoRoute, ChatMessage } from "../../common/records/chat.ts"
import type { EffortLevel, ModelInfo } from "../../common/records/models.ts"
import { isOnAllowlist } from "./allowlist.ts"
import { acceptsAudio, effortsForModel } from "./modelRows.ts"
import { completeOnce } from "./oneShot.ts"

const AUTO_MODEL_ID = "auto"
export const defaultAutoRoute: AutoRoute = { model: workingModel.id, effort: "medium", fallback: true }

const AUTO_ROUTER_MODEL = smallModel.slug
const AUTO_ROUTER_TIMEOUT_MS = 6000
const AUTO_ROUTER_MAX_TOKENS = 64
const AUTO_ROUTER_TURN_CHARS = 400
const AUTO_ROUTER_MESSAGE_CHARS = 1400
const EARLIER_MESSAGES = 4
const MAX_REASON_LENGTH = 80

export interface RoutingRequest {
  readonly text: string
  readonly messages: readonly ChatMessage[]
  readonly attachmentCount: number
  /** The message comes with a recording or a video. */
  readonly needsAudio: boolean
  readonly deepDive?: string | undefined
  readonly models: readonly ModelInfo[]
  readonly orAllModels: readonly ModelInfo[]
  /** Models that the active team set for work on software. */
  readonly codingModels: readonly string[]
  readonly allowedModels: readonly string[]
}

interface Candidate {
  readonly id: string
  /** Tells the router when to choose it. */
  readonly when: string
  readonly levels: readonly EffortLevel[]
  readonly row?: ModelInfo | undefined
}

export const autoRouteCandidates: readonly Pick<Candidate, "id" | "when">[] = [
  {
    id: "claude-haiku-4-5",
    when: "trivial and short: a fact, a definition, a small rewrite, formatting, chit-chat, a yes/no, a one-step lookup",
  },
  {
    id: "claude-sonnet-5",
    when: "the normal working model: ordinary coding, drafting, summarizing, research, most multi-step tasks. Pick this when unsure",
  },
  {
    id: "claude-opus-5-5",
    when: "genuinely hard or high-stakes: careful analysis, long or legal or financial documents, subtle debugging, architecture, anything where a wrong answer is expensive",
  },
  {
    id: "gpt-5.5",
    when: "the user asks for OpenAI/GPT by name, or wants a second opinion or a check on an earlier answer",
  },
  {
    id: "gemini-3.1-pro",
    when: "the input is enormous, or the material is images, video or mixed media",
  },
]

export function isAutoModel(id: string): boolean {
  return id === AUTO_MODEL_ID
}

/** Chooses a model and an effort for one message. Never fails: without a usable choice it is a balanced default. */
export async function routeAutoModel(request: RoutingRequest): Promise<AutoRoute> {
  const allowlist = request.allowedModels.filter((entry) => entry.trim())
  const candidates = candidatesFor(request, allowlist)
  const fallback = fallbackRoute(candidates, allowlist)
  if (!candidates.length) return fallback
  const choice = extractJsonObject(await askRouter(request, candidates).catch(() => ""))
  const chosen = candidates.find(({ id }) => id === textOf(choice?.model).trim())
  if (!choice || !chosen) return fallback

  const effort = chosen.levels.find((level) => level === textOf(choice.effort).trim())
  const why = textOf(choice.why).trim().slice(0, MAX_REASON_LENGTH)
  const coding =
    choice.coding === true ? request.codingModels.filter((id) => id.trim() && isOnAllowlist(id, allowlist)) : []
  const picked = pickCodingModel(coding, effort, request.models, request.orAllModels)
  if (picked) return { ...picked, why: why || "team coding model" }
  return { model: chosen.id, ...(effort && { effort }), ...(why && { why }) }
}

/** A smaller or a larger one of the team's models, by how hard the message is. */
function pickCodingModel(
  ids: readonly string[],
  effort: EffortLevel | undefined,
  models: readonly ModelInfo[],
  orAllModels: readonly ModelInfo[],
): Pick<AutoRoute, "model" | "effort"> | null {
  const rows = ids.flatMap((id) => {
    const named = (row: ModelInfo) => row.id === id || row.orSlug === id
    const row = models.find(named) ?? orAllModels.find(named)
    return row && !row.unavailable ? [row] : []
  })
  const isHard = effort === "high" || effort === "xhigh" || effort === "max"
  const row = isHard ? rows.at(-1) : rows[0]
  if (!row) return null
  const offered = effort && effortsForModel(row, orAllModels).includes(effort)
  return { model: row.id, ...(offered && { effort }) }
}

function candidatesFor(request: RoutingRequest, allowlist: readonly string[]): readonly Candidate[] {
  const { models, orAllModels, needsAudio } = request
  const candidates = autoRouteCandidates.flatMap(({ id, when }): Candidate[] => {
    const row = models.find((model) => model.id === id) ?? orAllModels.find((model) => model.id === id)
    if (!isOnAllowlist(id, allowlist) || row?.unavailable) return []
    return [{ id, when, levels: effortsForModel(row, orAllModels), row }]
  })
  const hearing = candidates.filter(({ row }) => acceptsAudio(row, orAllModels))
  return needsAudio && hearing.length ? hearing : candidates
}

function fallbackRoute(candidates: readonly Candidate[], allowlist: readonly string[]): AutoRoute {
  const model = candidates[0]?.id ?? allowlist[0]
  return model ? { model, effort: "medium", fallback: true } : defaultAutoRoute
}

/** After the time limit, whatever has arrived. */
async function askRouter(request: RoutingRequest, candidates: readonly Candidate[]): Promise<string> {
  const message = request.text.slice(0, AUTO_ROUTER_MESSAGE_CHARS)
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await completeOnce(
      {
        model: AUTO_ROUTER_MODEL,
        system: buildRouterPrompt(candidates),
        user: `${digestRecentTurns(request.messages)}${describeRoutingSignals(request)}Message to route:\n${message}`,
        maxTokens: AUTO_ROUTER_MAX_TOKENS,
      },
      (cancel) => {
        timer = setTimeout(cancel, AUTO_ROUTER_TIMEOUT_MS)
      },
    )
  } finally {
    clearTimeout(timer)
  }
}

function buildRouterPrompt(candidates: readonly Candidate[]): string {
  const lines = candidates.map(
    ({ id, when, levels }) => `- ${id} — ${when}. Levels: ${levels.length ? levels.join(", ") : "none"}`,
  )
  return `You route one message in a chat to the model that should answer it and to how hard that model should think.

Reply with ONLY a JSON object on one line. No prose, no code fence, no explanation outside the JSON:
{"model":"<id>","effort":"<level>","coding":<true|false>,"why":"<six words or fewer>"}

CODING is true when the turn is about building or changing software: writing or editing code, debugging, tests, a build or a deploy, a schema or data migration, changing how a website or an app behaves. It is false for ordinary writing, research and questions, and for merely talking about software.

MODELS — pick exactly one id:
${lines.join("\n")}

EFFORT is how long the model thinks privately before answering. Use a level from the chosen model's own list.
- low: recall, or a small transformation
- medium: normal work that needs a moment of planning
- high: real difficulty: analysis, judgement, careful reading, tricky code
- xhigh / max: only genuinely hard problems where getting it wrong is costly

RULES
1. Raise the effort for difficulty, never for length.
2. Judge the whole conversation: short follow-ups such as "yes", "go on" and "thanks" inherit the thread they belong to.
3. Obey what the user asks for ("quick", "don't overthink", "think hard", "be careful", "use GPT", "check this"). It wins over your own reading.
4. Attached files, a document review, or a request to check or verify something raise both the model and the effort.
5. Do not pay for thinking nobody needs. The middle of the range is usually right.
6. When you cannot tell, choose claude-sonnet-5 at medium.`
}

function digestRecentTurns(messages: readonly ChatMessage[]): string {
  const written = messages.filter(
    ({ streaming, segments }) => !streaming && segments.some((segment) => segment.kind === "text"),
  )
  if (written.at(-1)?.role === "user") written.pop()
  const lines = written.slice(-EARLIER_MESSAGES).flatMap(({ role, segments }) => {
    const text = segments
      .flatMap((segment) => (segment.kind === "text" ? [segment.text] : []))
      .join(" ")
      .replace(/\s+/g, " ")
      .trim()
    const cut = text.length > AUTO_ROUTER_TURN_CHARS ? `${text.slice(0, AUTO_ROUTER_TURN_CHARS)}…` : text
    return cut ? [`${role === "user" ? "User" : "Assistant"}: ${cut}`] : []
  })
  return lines.length ? `Conversation so far (most recent last):\n${lines.join("\n")}\n\n` : ""
}

function describeRoutingSignals({ attachmentCount, needsAudio, deepDive }: RoutingRequest): string {
  const signals = [
    attachmentCount > 0 && `${countOf(attachmentCount, "file")} attached to this message`,
    needsAudio && "one of them is a recording the model has to listen to",
    deepDive && "the chat is in Deep Dive mode — the user asked for a deeper, more thorough pass",
  ].filter(Boolean)
  return signals.length ? `Signals: ${signals.join("; ")}.\n\n` : ""
}
