import { asText, type JsonRecord } from "../../../common/json.ts"
import type { Routine, RoutineSchedule } from "../../../common/records/automation.ts"
import { clampInterval } from "../../../common/schedule.ts"
import { leavesFolder } from "../../../common/tools/paths.ts"
import { inItsLines, inOneLine } from "../../../common/tools/visibleText.ts"
import { isCostCounted } from "../../models/countedCost.ts"
import { workingFolder } from "../../state/folders.ts"
import { defaultMemoryVaults } from "../../state/newChat.ts"
import { useAppStore } from "../../state/store.ts"
import { leadsOutsideFolder, permissionModeLabels } from "../../tools/permissions.ts"
import { type AssistantToolContext, type ConfirmRequest, requireConsent } from "../assistant/assistantTool.ts"
import { isForeignFolder } from "../assistant/ownRights.ts"
import { buildRoutine } from "./buildRoutine.ts"
import { scheduleInWords } from "./givenSchedule.ts"
import { liveChatOf, runModeOf } from "./routineChat.ts"
import { choiceOf } from "./routineCost.ts"

const FULL_ACCESS_MEANS = "would never ask, also not before they delete something or leave the working folder."

/** Asks about whatever an agent's routine would do beyond what the agent may, or the user has agreed to. Throws at a no. */
export async function consentToRoutine(
  routine: Routine,
  before: Routine | undefined,
  context: AssistantToolContext,
): Promise<void> {
  const isKnownWork = before !== undefined && workOf(before) === workOf(routine)
  if (hasFullAccess(routine)) {
    if (!isKnownWork || !hasFullAccess(before)) {
      await requireConsent(context, "destructive", {
        title: `Give “${routine.name}” full access?`,
        text: `Its runs ${FULL_ACCESS_MEANS}\n\n${describeWork(routine)}`,
        confirmLabel: "Give full access",
      })
    }
  } else if (!isKnownWork || isFreed(before, routine)) {
    const further = await reachBeyond(routine, context)
    const question = {
      title: `Let “${routine.name}” ${further}?`,
      text: describeWork(routine),
      confirmLabel: "Allow",
    }
    if (further) await requireConsent(context, "destructive", question)
  }
  if (before?.enabled && runsMore(before, routine)) {
    const question = {
      title: `Let “${routine.name}” run more?`,
      text: describeRuns(routine),
      confirmLabel: "Change it",
    }
    if (!(await context.requestConfirm(question))) throw new Error("The user declined, so the routine is as it was.")
  }
}

/** A run reads its notes and its folder, where the agent that starts it may just have written. */
export async function consentToRun(routine: Routine, context: AssistantToolContext): Promise<void> {
  if (!hasFullAccess(routine)) return
  await requireConsent(context, "destructive", {
    title: `Run “${routine.name}” with full access?`,
    text: `Its runs ${FULL_ACCESS_MEANS}\n\n${describeWork(routine)}`,
    confirmLabel: "Run it",
  })
}

/** What the approval card shows of a call that writes or runs a routine; nothing when the tool will refuse it. */
export function describeRoutineCall(
  tool: "run_routine" | "write_routine",
  args: JsonRecord,
  chatId: string,
): string | undefined {
  const state = useAppStore.getState()
  const id = asText(tool === "run_routine" ? args.routine_id : args.id).trim()
  const existing = state.routines.find((routine) => routine.id === id)
  try {
    const routine =
      tool === "run_routine"
        ? existing
        : buildRoutine(args, existing, { state, here: state.chats[chatId], now: Date.now() })
    return (
      routine &&
      [inOneLine(routine.name), `Permissions: ${permissionModeLabels[runModeOf(routine)]}`, describeWork(routine)].join(
        "\n",
      )
    )
  } catch {
    return undefined
  }
}

export const switchOnQuestion = (routine: Routine): ConfirmRequest => ({
  title: `Switch on “${routine.name}”?`,
  text: describeRuns(routine),
  confirmLabel: "Switch it on",
})

// ---- what it does, and where ----

const hasFullAccess = (routine: Routine): boolean => runModeOf(routine) === "bypass"

const isFreed = (before: Routine, now: Routine): boolean =>
  before.permissionMode === "readonly" && now.permissionMode !== "readonly"

/** A chat that it keeps going may have been moved into another project. */
function foldersOf(routine: Routine): readonly string[] {
  const { target, folder, projectId } = routine
  const state = useAppStore.getState()
  const chatId = target?.kind === "chat" ? target.chatId : liveChatOf(state, routine)?.id
  const ofNewChats = target?.kind !== "chat" && (folder || state.projects.find(({ id }) => id === projectId)?.path)
  const folders = [chatId && workingFolder(state, chatId), ofNewChats]
  return [...new Set(folders.flatMap((path) => path || []))]
}

/** What its runs may do that the calling chat may not; "" when there is nothing. */
async function reachBeyond(routine: Routine, context: AssistantToolContext): Promise<string> {
  if (await leavesOwnFolder(routine, context)) return "work outside this chat’s folder"
  const state = useAppStore.getState()
  const own = defaultMemoryVaults(state, state.chats[context.chatId]) ?? []
  return vaultsOf(routine).every((id) => own.includes(id)) ? "" : "use memory vaults that this chat does not"
}

function vaultsOf(routine: Routine): readonly string[] {
  const { target } = routine
  const state = useAppStore.getState()
  const chats = target?.kind === "chat" ? [state.chats[target.chatId]] : [routine, liveChatOf(state, routine)]
  return chats.flatMap((chat) => (chat && defaultMemoryVaults(state, chat)) ?? [])
}

async function leavesOwnFolder(routine: Routine, context: AssistantToolContext): Promise<boolean> {
  const folders = foldersOf(routine)
  // Once it is given one, its runs are told what the file says, and nobody is asked again.
  if (folders.length === 0) return leavesFolder(routine.stateFile ?? "")
  for (const folder of folders) {
    if (await isForeignFolder(context, folder)) return true
    if (await leadsOutsideFolder("read_file", { path: routine.stateFile }, folder)) return true
  }
  return false
}

/** All that decides what a run is told and what it reaches. */
const workOf = ({ prompt, firstPrompt, target, folder, projectId, stateFile, memoryVaultIds }: Routine): string =>
  JSON.stringify([
    prompt,
    firstPrompt || "",
    target ?? { kind: "fresh" },
    folder || "",
    projectId,
    stateFile || "",
    memoryVaultIds,
  ])

function describeWork(routine: Routine): string {
  const { prompt, firstPrompt, target, stateFile } = routine
  const folders = foldersOf(routine)
  const { memoryVaults } = useAppStore.getState()
  const used = vaultsOf(routine)
  // With only one there is nothing to tell apart.
  const vaults = memoryVaults.length > 1 ? memoryVaults.filter(({ id }) => used.includes(id)) : []
  const handoff = target && target.kind !== "fresh" && target.handoffPrompt
  return [
    folders.length > 0 && `Folder: ${folders.map(inOneLine).join(", ")}`,
    stateFile && `Notes that it follows: ${inOneLine(stateFile)}`,
    vaults.length > 0 && `Memory: ${vaults.map(({ name }) => inOneLine(name)).join(", ")}`,
    `Prompt: ${inItsLines(prompt)}`,
    firstPrompt && `First prompt: ${inItsLines(firstPrompt)}`,
    handoff && `At a handover: ${inItsLines(handoff)}`,
  ]
    .filter(Boolean)
    .join("\n")
}

// ---- how often, and how long ----

function describeRuns(routine: Routine): string {
  const { schedule, maxRuns, maxUsdTotal } = routine
  const { chats, ...lists } = useAppStore.getState()
  const isCounted = isCostCounted(choiceOf(routine, chats), lists)
  const limits = [
    maxRuns ? ` It stops after ${maxRuns} runs.` : "",
    maxUsdTotal && isCounted ? ` It stops after $${maxUsdTotal} spent.` : "",
    maxUsdTotal && isCounted === undefined
      ? ` It stops after $${maxUsdTotal} spent, if the model's address tells what its answers cost.`
      : "",
    maxUsdTotal && isCounted === false ? " What it spends has no limit: nobody tells what this model costs." : "",
  ]
  return `It will run ${scheduleInWords(schedule)} on this machine, unattended, and each run costs credits.${limits.join("")}`
}

function runsMore(before: Routine, now: Routine): boolean {
  const isRaised = (old: number | undefined, limit: number | undefined) => (limit || Infinity) > (old || Infinity)
  return (
    runsPerYear(now.schedule) > runsPerYear(before.schedule) ||
    (repeats(now.schedule) && (!repeats(before.schedule) || isRaised(endOf(before.schedule), endOf(now.schedule)))) ||
    isRaised(before.maxRuns, now.maxRuns) ||
    isRaised(before.maxUsdTotal, now.maxUsdTotal) ||
    (Boolean(before.stopWhen) && before.stopWhen !== now.stopWhen)
  )
}

const repeats = ({ repeat }: RoutineSchedule): boolean => repeat !== "once" && repeat !== "dates"
const endOf = ({ endAt }: RoutineSchedule): number => Date.parse(endAt ?? "")

function runsPerYear({ repeat, intervalMinutes, weekdays, runAt, dates = [] }: RoutineSchedule): number {
  const ahead = (times: readonly (string | undefined)[]) =>
    times.filter((time) => Date.parse(time ?? "") > Date.now()).length
  switch (repeat) {
    case "interval":
      return (365 * 24 * 60) / clampInterval(intervalMinutes)
    case "daily":
      return 365
    case "weekly":
      return (365 * (new Set(weekdays).size || 1)) / 7
    case "monthly":
      return 12
    case "once":
      return ahead([runAt])
    case "dates":
      return ahead(dates)
  }
}
