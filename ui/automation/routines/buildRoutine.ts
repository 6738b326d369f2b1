import { nanoid } from "nanoid"
import { asText, isRecord, type JsonRecord } from "../../../common/json.ts"
import type { Routine, RoutineSchedule, RoutineTarget } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"
import { effortNamed, engineNamed, textIn } from "../assistant/assistantTool.ts"
import {
  isWorkspaceChat,
  liveChatsByRecency,
  resolveChatRef,
  resolveModelRef,
  resolveProjectRef,
  resolveVaultRef,
} from "../assistant/references.ts"
import { REPEATS, ROUTINE_PERMISSION_MODES } from "./routineToolSchemas.ts"

interface Workspace {
  readonly state: WorkspaceState
  /** The chat in which the agent was asked. */
  readonly here: Chat | undefined
  readonly now: number
}

/**
 * The routine that an agent's arguments describe; what they leave out stays as it is. It is never switched on by this.
 * The first argument that cannot be meant is named by the error.
 */
export function buildRoutine(
  args: JsonRecord,
  existing: Routine | undefined,
  { state, here, now }: Workspace,
): Routine {
  const given = (name: string) => textIn(args, name)
  const name = given("name") || existing?.name
  if (!name) throw new Error("name is required when creating a routine.")
  const prompt = given("prompt") || existing?.prompt
  if (!prompt) {
    throw new Error("prompt is required when creating a routine - it is what gets sent on every run.")
  }
  const permissionMode = modeOf(given("permission_mode")) ?? existing?.permissionMode ?? "auto"
  const schedule = scheduleOf(args.schedule, existing)
  const model = given("model") && resolveModelRef(state, given("model"))
  if (given("model") && !model) {
    throw new Error(`Unknown model "${given("model")}". Call list_routines with options=true for the model ids.`)
  }
  const effort = given("effort") ? effortNamed(given("effort")) : existing?.effort
  const engine = given("engine") ? engineNamed(given("engine"), state) : existing?.engine
  const project = given("project") ? resolveProjectRef(state, given("project")) : undefined
  if (given("project") && !project) {
    throw new Error(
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
    effort,
    engine,
    permissionMode,
    // Without one, each run would work in whichever project is open at that moment.
    projectId:
      project?.id ?? existing?.projectId ?? (here && isWorkspaceChat(here) ? here.projectId : state.activeProjectId),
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
    throw new Error(
      `permission_mode "${mode}" cannot be used by a routine: an unattended run has nobody to approve anything, so every gated call would be denied. Use "auto", "readonly" or "bypass".`,
    )
  }
  return ROUTINE_PERMISSION_MODES.find((known) => known === mode)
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
    const vault = resolveVaultRef(state, asText(reference))
    if (vault) return vault.id
    const available = state.memoryVaults.map(({ id, name }) => `${name} (${id})`).join(" · ")
    throw new Error(`No memory vault matches "${asText(reference)}". Available: ${available || "(none registered)"}.`)
  })
  return [...new Set(ids)]
}

// ---- schedule ----

function scheduleOf(given: unknown, existing: Routine | undefined): RoutineSchedule {
  if (!existing && (given === undefined || given === null)) {
    throw new Error('schedule is required when creating a routine, e.g. {"repeat":"daily","at_hour":9,"at_minute":0}.')
  }
  if (!isRecord(given)) return existing?.schedule ?? { repeat: "daily", atHour: 9, atMinute: 0 }
  const repeat = REPEATS.find((known) => known === given.repeat)
  if (!repeat) {
    throw new Error(`schedule.repeat must be one of ${REPEATS.join(", ")} (got "${asText(given.repeat)}").`)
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
    runAt: given.run_at ? instantOf(given.run_at, "run_at") : undefined,
    dates: Array.isArray(given.dates) ? given.dates.map((date) => instantOf(date, "dates")) : undefined,
    endAt: given.end_at ? instantOf(given.end_at, "end_at") : undefined,
  })
}

/** The user would be asked to confirm a time that no clock ever reaches. */
function instantOf(given: unknown, field: string): string {
  const instant = asText(given)
  if (!Number.isNaN(Date.parse(instant))) return instant
  throw new Error(`schedule.${field} takes ISO instants such as 2030-01-31T09:00 (got "${instant}").`)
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
    throw new Error(
      '"this" is the Assistant dock (or a document editor), which cannot be put on a schedule. Name the conversation instead - call list_routines with options=true for the chat ids.',
    )
  }
  const isHere = ({ archived, projectId }: Chat) => !archived && projectId === here?.projectId
  const chat = resolveChatRef(state, reference, isHere)
  if (chat) return chat.id
  const some = liveChatsByRecency(state).slice(0, 10)
  const chats = some.map(({ id, title }) => `${title} (${id})`).join(" · ") || "(no chats)"
  throw new Error(
    `target.chat_id "${reference}" is not a chat in this workspace. Use "this" for the current conversation, or one of these: ${chats}. list_routines with options=true returns them all.`,
  )
}
