import { asText, type JsonRecord } from "../../../common/json.ts"
import type { Routine, RoutineRun } from "../../../common/records/automation.ts"
import type { ToolResult } from "../../../common/records/tools.ts"
import { toolFailure, toolSuccess } from "../../../common/tools/result.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { permissionModeOf } from "../../tools/permissions.ts"
import type { PageTool } from "../../tools/registry.ts"
import { askUser, confirmAction, type Question } from "../assistant/confirmAction.ts"
import { liveChatsByRecency } from "../assistant/references.ts"
import { describeSchedule } from "../schedule/describeSchedule.ts"
import { buildRoutine } from "./buildRoutine.ts"
import { ROUTINE_ENGINES, ROUTINE_MODES, routineToolSchemas } from "./routineToolSchemas.ts"

const LISTED_CHATS = 40

/** Lets every chat's agent keep the user's routines. */
export const routineTools: PageTool = {
  schemas: routineToolSchemas,
  async run(name, args, { chatId }) {
    if (name === "list_routines") return listRoutines(args.options === true, chatId)
    if (name === "write_routine") return writeRoutine(args, chatId)
    const id = asText(args.routine_id).trim()
    const routine = savedRoutine(id)
    if (!routine) return toolFailure(`No routine with id "${id}" - call list_routines for valid ids.`)
    if (name === "run_routine") return runRoutine(routine)
    return name === "read_routine_runs" ? readRuns(routine, args) : deleteRoutine(routine)
  },
}

const savedRoutine = (id: string) => useAppStore.getState().routines.find((routine) => routine.id === id)

// ---- listing ----

function listRoutines(withOptions: boolean, chatId: string): ToolResult {
  const { routines } = useAppStore.getState()
  const listed = { count: routines.length, routines: routines.map(routineView) }
  if (withOptions) {
    const note = 'target.chat_id also takes the literal "this" for the conversation you are being asked in.'
    return toolSuccess({ ...listed, options: routineOptions(chatId), note })
  }
  const note =
    routines.length > 0
      ? "Pass options=true for the chat / project / vault / model ids write_routine’s fields take."
      : "No routines yet. write_routine creates one (switched off until the user turns it on)."
  return toolSuccess({ ...listed, note })
}

function routineView(routine: Routine): JsonRecord {
  const { chats, projects } = useAppStore.getState()
  const { target, projectId } = routine
  const titleOf = (id: string | undefined) => (id ? chats[id]?.title : undefined)
  const handover = target &&
    target.kind !== "fresh" && {
      roll_at_context_pct: target.rollAtContextPct,
      handoff_prompt: target.handoffPrompt,
    }
  const conversation = target?.kind === "chat" && { chat_id: target.chatId, chat: titleOf(target.chatId) }
  return {
    id: routine.id,
    name: routine.name,
    description: routine.description || undefined,
    enabled: routine.enabled,
    disabled_reason: routine.disabledReason,
    running: routine.running || undefined,
    prompt: routine.prompt,
    first_prompt: routine.firstPrompt,
    schedule: routine.schedule,
    catch_up: routine.catchUp || undefined,
    target: { kind: target?.kind ?? "fresh", ...conversation, ...handover },
    live_chat_id: routine.liveChatId,
    live_chat: titleOf(routine.liveChatId),
    iteration: routine.iteration,
    run_count: routine.runCount,
    consecutive_failures: routine.consecutiveFailures || undefined,
    next_run_at: isoTime(routine.nextRunAt),
    last_run_at: isoTime(routine.lastRunAt),
    model: routine.model,
    effort: routine.effort,
    engine: routine.engine,
    permission_mode: routine.permissionMode,
    project: projectId && (projects.find(({ id }) => id === projectId)?.name ?? projectId),
    project_id: projectId,
    folder: routine.folder,
    memory_vaults: routine.memoryVaultIds?.length ? routine.memoryVaultIds : undefined,
    state_file: routine.stateFile,
    max_runs: routine.maxRuns,
    max_usd_total: routine.maxUsdTotal,
    stop_when: routine.stopWhen,
  }
}

/** What the fields of a routine may name. */
function routineOptions(chatId: string): JsonRecord {
  const state = useAppStore.getState()
  const here = state.chats[chatId]
  const chats = liveChatsByRecency(state)
  const shown = chats.slice(0, LISTED_CHATS)
  const projectName = (projectId: string) => state.projects.find(({ id }) => id === projectId)?.name
  return {
    this_chat: here && !here.isAssistant ? { id: here.id, title: here.title } : undefined,
    chats: shown.map(({ id, title, projectId }) => ({ id, title, project: projectName(projectId) })),
    chats_shown: shown.length,
    chats_total: chats.length,
    projects: state.projects.map(({ id, name, path }) => ({ id, name, folder: path || undefined })),
    memory_vaults: state.memoryVaults.map(({ id, name }) => ({ id, name })),
    models: state.models
      .filter(({ retired }) => !retired)
      .map(({ id, name, effort }) => ({ id, name, effort_levels: effort.length > 0 ? effort : undefined })),
    engines: ROUTINE_ENGINES,
    permission_modes: ROUTINE_MODES,
  }
}

// ---- writing ----

async function writeRoutine(args: JsonRecord, chatId: string): Promise<ToolResult> {
  const id = asText(args.id).trim()
  const existing = savedRoutine(id)
  if (id && !existing) {
    return toolFailure(`No routine with id "${id}" - call list_routines for valid ids, or omit id to create a new one.`)
  }
  const state = useAppStore.getState()
  const built = buildRoutine(args, existing, { state, here: state.chats[chatId], now: Date.now() })
  if ("problem" in built) return toolFailure(built.problem)
  if (hasFullAccess(built.routine) && !(existing && hasFullAccess(existing) && isSameWork(existing, built.routine))) {
    const question = {
      title: `Give “${built.routine.name}” full access?`,
      text: "Its runs would never ask, also not before they delete something or leave the working folder.",
      confirmLabel: "Give full access",
    }
    if (!(await confirmAction(chatId, "destructive", question))) return toolFailure("The user declined.")
  }
  const saved = await state.saveRoutine(built.routine)
  if (!saved) {
    return toolFailure("The routine could not be saved (routines are a desktop feature — the app writes them to disk).")
  }
  const wanted = { true: true, false: false }[asText(args.enabled)] ?? saved.enabled
  const note = wanted === saved.enabled ? savedNote(wanted) : await switchRoutine(saved, wanted, chatId)
  const { name, enabled, nextRunAt } = savedRoutine(saved.id) ?? saved
  return toolSuccess({
    id: saved.id,
    action: existing ? "updated" : "created",
    name,
    enabled,
    next_run_at: isoTime(nextRunAt),
    note,
  })
}

/** Whether its runs never ask: in a chat that it drives, that chat's own mode counts. */
function hasFullAccess({ permissionMode, target }: Routine): boolean {
  const driven = target?.kind === "chat" ? useAppStore.getState().chats[target.chatId] : undefined
  return permissionMode === "bypass" || permissionModeOf(driven) === "bypass"
}

/** The user's consent was for what the routine says, and for where it says it. */
const isSameWork = (before: Routine, now: Routine): boolean =>
  JSON.stringify([before.prompt, before.firstPrompt, before.target]) ===
  JSON.stringify([now.prompt, now.firstPrompt, now.target])

const savedNote = (enabled: boolean): string =>
  enabled
    ? "Saved. It was already switched on, so it keeps running on the schedule above."
    : "Saved, switched OFF. Tell the user it is waiting in the Workflows tab → Routines and that they turn it on there — do not say it is scheduled or running. To arm it now, call write_routine again with enabled=true, which asks them."

/** To begin something that works and costs by itself is always the user's decision. */
async function switchRoutine(routine: Routine, on: boolean, chatId: string): Promise<string> {
  const agreed = on
    ? await askUser(chatId, switchOnQuestion(routine))
    : await confirmAction(chatId, "write", offQuestion(routine))
  if (!agreed) {
    return on
      ? "The user declined to switch it on, so it is still OFF. Say so plainly and do not try again."
      : "The user declined to switch it off, so it is still running."
  }
  await useAppStore.getState().setRoutineEnabled(routine.id, on)
  const now = savedRoutine(routine.id)
  if (now?.enabled !== on) {
    return `It could not be switched ${on ? "on" : "off"}${now?.disabledReason ? `: ${now.disabledReason}` : "."}`
  }
  return on
    ? "The user switched it on - it is now live on the schedule above."
    : "Switched off - it fires nothing until it is turned back on."
}

function switchOnQuestion({ name, schedule, maxRuns, maxUsdTotal }: Routine): Question {
  const limits = [
    maxRuns ? ` It stops after ${maxRuns} runs.` : "",
    maxUsdTotal ? ` It stops after $${maxUsdTotal} spent.` : "",
  ]
  return {
    title: `Switch on “${name}”?`,
    text: `It will run ${describeSchedule(schedule)} on this machine, unattended, and each run costs credits.${limits.join("")}`,
    confirmLabel: "Switch it on",
  }
}

const offQuestion = ({ name }: Routine): Question => ({
  title: `Switch off “${name}”`,
  text: 'It stops firing. Nothing else about it changes, and "Run now" still works.',
  confirmLabel: "Switch it off",
})

// ---- runs ----

async function runRoutine({ id, name, running, enabled }: Routine): Promise<ToolResult> {
  if (running) {
    return toolFailure(
      `“${name}” is already running. Read its progress with read_routine_runs instead of starting a second one.`,
    )
  }
  const started = await useAppStore.getState().runRoutineNow(id)
  if (!started.ok) return toolFailure(started.error || "The run could not be started.")
  const schedule = enabled ? "Its schedule is unaffected." : "The routine is still switched OFF; this was a one-off."
  const note = `It is running now. Read the result with read_routine_runs in a moment - do not wait on it here. ${schedule}`
  return toolSuccess({ started: id, name, note })
}

async function readRuns({ id, name, disabledReason }: Routine, args: JsonRecord): Promise<ToolResult> {
  const limit = Math.min(50, Math.max(1, Math.round(Number(args.limit) || 10)))
  const runs = (await quietly(getBridge()?.routines?.runs?.(id, limit))) ?? []
  if (runs.length === 0) {
    const note = "It has never run. run_routine fires one now; otherwise it waits for its schedule."
    return toolSuccess({ routine: name, count: 0, runs: [], note })
  }
  const withOutput = args.include_output !== false
  const usd = runs.reduce((sum, { costUsd = 0 }) => sum + costUsd, 0)
  return toolSuccess({
    routine: name,
    count: runs.length,
    runs: runs.map((run) => runView(run, withOutput)),
    totals: { usd: Math.round(usd * 1000) / 1000, failed: runs.filter(({ status }) => status === "failed").length },
    note: disabledReason && `It is currently off: ${disabledReason}`,
  })
}

function runView(run: RoutineRun, withOutput: boolean): JsonRecord {
  const { chatId, contextPct } = run
  return {
    started: isoTime(run.startedAt),
    ended: isoTime(run.endedAt),
    status: run.status,
    trigger: run.trigger,
    iteration: run.iteration,
    chat: chatId && (useAppStore.getState().chats[chatId]?.title ?? chatId),
    chat_id: chatId,
    cost_usd: run.costUsd,
    context_pct: contextPct === undefined ? undefined : Math.round(contextPct * 100),
    rolled_over: run.rolled,
    error: run.error,
    output: withOutput ? run.output : undefined,
  }
}

async function deleteRoutine({ id, name }: Routine): Promise<ToolResult> {
  await useAppStore.getState().deleteRoutine(id)
  if (savedRoutine(id)) return toolFailure(`“${name}” could not be deleted from disk, so it is still there.`)
  const note = "Deleted — it will never fire again. The conversation it was driving is untouched."
  return toolSuccess({ deleted: id, name, note })
}

const isoTime = (time: number | undefined): string | undefined => (time ? new Date(time).toISOString() : undefined)
