import { nanoid } from "nanoid"
import { asText, isRecord, type JsonRecord } from "../../../common/json.ts"
import type { Routine, RoutineSchedule, RoutineTarget } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { EFFORT_LEVELS } from "../../../common/records/models.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"
import { cliEnginesAvailable, isCliEngineEnabled } from "../../terminals/engines.ts"
import {
  findChat,
  findModelId,
  findProject,
  findVault,
  isWorkspaceChat,
  liveChatsByRecency,
} from "../assistant/references.ts"
import { REPEATS, ROUTINE_ENGINES, ROUTINE_MODES } from "./routineToolSchemas.ts"

interface Workspace {
  readonly state: WorkspaceState
  /** The chat in which the agent was asked. */
  readonly here: Chat | undefined
  readonly now: number
}

class Problem extends Error {}

/**
 * The routine that an agent's arguments describe; what they leave out stays as it is. It is never switched on by this.
 * The first argument that cannot be meant is named as the problem.
 */
export function buildRoutine(
  args: JsonRecord,
  existing: Routine | undefined,
  workspace: Workspace,
): { readonly routine: Routine } | { readonly problem: string } {
  try {
    return { routine: build(args, existing, workspace) }
  } catch (error) {
    if (error instanceof Problem) return { problem: error.message }
    throw error
  }
}

function build(args: JsonRecord, existing: Routine | undefined, { state, here, now }: Workspace): Routine {
  const given = (name: string) => asText(args[name]).trim()
  const name = given("name") || existing?.name
  if (!name) throw new Problem("name is required when creating a routine.")
  const prompt = given("prompt") || existing?.prompt
  if (!prompt) {
    throw new Problem("prompt is required when creating a routine - it is what gets sent on every run.")
  }
  const permissionMode = modeOf(given("permission_mode")) ?? existing?.permissionMode ?? "auto"
  const schedule = scheduleOf(args.schedule, existing)
  const model = given("model") && findModelId(state, given("model"))
  if (given("model") && !model) {
    throw new Problem(`Unknown model "${given("model")}". Call list_routines with options=true for the model ids.`)
  }
  const effort = oneOf(
    EFFORT_LEVELS,
    given("effort"),
    "effort",
    "Use one of none, minimal, low, medium, high, xhigh, max.",
  )
  const engine = oneOf(ROUTINE_ENGINES, given("engine"), "engine", "Use pmr, claude, codex, or grok.")
  if (engine && engine !== "pmr" && !(isCliEngineEnabled(engine) && cliEnginesAvailable(state.account))) {
    throw new Problem(`The engine "${engine}" is not available here. Use pmr.`)
  }
  const project = given("project") ? findProject(state, given("project")) : undefined
  if (given("project") && !project) {
    throw new Problem(
      `No project matches "${given("project")}". Call list_routines with options=true for the project ids.`,
    )
  }
  const { maxRuns, maxUsdTotal } = limitsOf(args, existing)
  const text = (argument: string, before: string | undefined) => given(argument) || before || undefined
  return {
    ...existing,
    id: existing?.id ?? `rt_${nanoid(8)}`,
    name,
    description: given("description") || existing?.description || "",
    enabled: existing?.enabled ?? false,
    prompt,
    firstPrompt: text("first_prompt", existing?.firstPrompt),
    folder: text("folder", existing?.folder),
    stateFile: text("state_file", existing?.stateFile),
    stopWhen: text("stop_when", existing?.stopWhen),
    model:
      model || existing?.model || here?.model || state.chats[state.activeChatId]?.model || state.models[0]?.id || "",
    effort: effort ?? existing?.effort,
    engine: engine ?? existing?.engine,
    permissionMode,
    projectId: project?.id ?? existing?.projectId,
    memoryVaultIds: vaultsOf(args.memory_vaults, state) ?? existing?.memoryVaultIds,
    schedule,
    target: targetOf(args.target, existing?.target, { state, here, now }),
    catchUp: args.catch_up === undefined ? existing?.catchUp : args.catch_up === true || args.catch_up === "true",
    maxRuns,
    maxUsdTotal,
    iteration: existing?.iteration ?? 0,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  }
}

function modeOf(mode: string) {
  if (mode === "review" || mode === "plan") {
    throw new Problem(
      `permission_mode "${mode}" cannot be used by a routine: an unattended run has nobody to approve anything, so every gated call would be denied. Use "auto", "readonly" or "bypass".`,
    )
  }
  return ROUTINE_MODES.find((known) => known === mode)
}

function oneOf<const Names extends readonly string[]>(
  names: Names,
  value: string,
  field: string,
  advice: string,
): Names[number] | undefined {
  if (value && !names.includes(value)) throw new Problem(`Unknown ${field} "${value}". ${advice}`)
  return value || undefined
}

function limitsOf(args: JsonRecord, existing: Routine | undefined): Pick<Routine, "maxRuns" | "maxUsdTotal"> {
  const number = (name: string) =>
    args[name] === undefined || args[name] === null ? undefined : Number(args[name]) || 0
  const [runs, usd] = [number("max_runs"), number("max_usd_total")]
  return {
    maxRuns: runs === undefined ? existing?.maxRuns : Math.max(1, Math.round(runs)),
    maxUsdTotal: usd === undefined ? existing?.maxUsdTotal : Math.max(0, usd),
  }
}

function vaultsOf(given: unknown, state: WorkspaceState): readonly string[] | undefined {
  if (!Array.isArray(given)) return undefined
  const ids = given.map((reference) => {
    const vault = findVault(state, asText(reference))
    if (vault) return vault.id
    const available = state.memoryVaults.map(({ id, name }) => `${name} (${id})`).join(" · ")
    throw new Problem(`No memory vault matches "${asText(reference)}". Available: ${available || "(none registered)"}`)
  })
  return [...new Set(ids)]
}

// ---- schedule ----

function scheduleOf(given: unknown, existing: Routine | undefined): RoutineSchedule {
  if (!existing && (given === undefined || given === null)) {
    throw new Problem(
      'schedule is required when creating a routine, e.g. {"repeat":"daily","at_hour":9,"at_minute":0}.',
    )
  }
  if (!isRecord(given)) return existing?.schedule ?? { repeat: "daily", atHour: 9, atMinute: 0 }
  const repeat = REPEATS.find((known) => known === given.repeat)
  if (!repeat) {
    throw new Problem(`schedule.repeat must be one of ${REPEATS.join(", ")} (got "${asText(given.repeat)}").`)
  }
  const isByClock = repeat === "daily" || repeat === "weekly" || repeat === "monthly"
  const within = (name: string, least: number, most: number, fallback?: number) =>
    given[name] === undefined ? fallback : whole(given[name], least, most)
  return withoutGaps({
    repeat,
    intervalMinutes: within("interval_minutes", 5, Number.MAX_SAFE_INTEGER, repeat === "interval" ? 60 : undefined),
    // What the user is asked to confirm names a time, so that time is stored.
    atHour: within("at_hour", 0, 23, isByClock ? 9 : undefined),
    atMinute: within("at_minute", 0, 59),
    weekdays: Array.isArray(given.weekdays) ? given.weekdays.map((day) => whole(day, 0, 6)) : undefined,
    dayOfMonth: within("day_of_month", 1, 28),
    runAt: asText(given.run_at) || undefined,
    dates: Array.isArray(given.dates) ? given.dates.map(asText) : undefined,
    endAt: asText(given.end_at) || undefined,
  })
}

const whole = (value: unknown, least: number, most: number): number =>
  Math.min(most, Math.max(least, Math.round(Number(value) || 0)))

const withoutGaps = (schedule: RoutineSchedule): RoutineSchedule =>
  Object.fromEntries(Object.entries(schedule).filter(([, value]) => value !== undefined)) as unknown as RoutineSchedule

// ---- target ----

const HERE = ["this", "current", "here", "this_chat", "this chat"]

function targetOf(given: unknown, before: RoutineTarget | undefined, workspace: Workspace): RoutineTarget {
  if (!isRecord(given)) return before ?? { kind: "fresh" }
  const kind = given.kind ?? before?.kind
  if (kind !== "chat" && kind !== "rolling") return { kind: "fresh" }
  const same = before && before.kind !== "fresh" && before.kind === kind ? before : undefined
  const rollAtContextPct = Number(given.roll_at_context_pct) || same?.rollAtContextPct
  const handoffPrompt = asText(given.handoff_prompt).trim() || same?.handoffPrompt
  const handover = { ...(rollAtContextPct && { rollAtContextPct }), ...(handoffPrompt && { handoffPrompt }) }
  if (kind === "rolling") return { kind, rollAtContextPct: 70, ...handover }
  const reference = asText(given.chat_id).trim() || (same?.kind === "chat" ? same.chatId : "")
  return { kind, chatId: chatNamed(reference, workspace), ...handover }
}

function chatNamed(reference: string, { state, here }: Workspace): string {
  if (HERE.includes(reference.toLowerCase())) {
    if (here && isWorkspaceChat(here)) return here.id
    throw new Problem(
      '"this" is the Assistant dock (or a document editor), which cannot be put on a schedule. Name the conversation instead - call list_routines with options=true for the chat ids.',
    )
  }
  const chat = findChat(state, reference)
  if (chat) return chat.id
  const some = liveChatsByRecency(state).slice(0, 10)
  const chats = some.map(({ id, title }) => `${title} (${id})`).join(" · ") || "(no chats)"
  throw new Problem(
    `target.chat_id "${reference}" is not a chat in this workspace. Use "this" for the current conversation, or one of these: ${chats}. list_routines with options=true returns them all.`,
  )
}
