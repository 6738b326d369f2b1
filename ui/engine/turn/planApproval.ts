import { getBridge } from "../../bridge.ts"
import { changeChat } from "../../state/changes.ts"
import { awaitDecision, planApprovalResolvers, UNATTENDED_DENIAL } from "../../state/decisions.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { type PlanChannel, type PlanRequest, planApprovedMessage, planChangesMessage } from "../fences/planFence.ts"
import type { EngineRun } from "./engineRun.ts"

/** Saves a plan, shows it and waits for the user. Answers what the model is told; "" when the turn was stopped. */
export async function runPlanApproval(
  run: Pick<EngineRun, "turn" | "reply" | "isAborted">,
  { title, planMarkdown }: PlanRequest,
  channel: PlanChannel = "tool",
): Promise<string> {
  const { chatId, unattended } = run.turn
  if (unattended) return UNATTENDED_DENIAL
  const meta = { title, description: "Plan", kind: "markdown", sourceChatId: chatId } as const
  const saved = await quietly(getBridge()?.library?.save?.(meta, planMarkdown))
  await useAppStore.getState().loadLibrary()
  if (run.isAborted()) return ""

  const refusal = { approved: false, feedback: "(stopped by the user before deciding)" }
  const { token, answer } = awaitDecision(planApprovalResolvers, run.turn, refusal)
  run.reply.addSegment({ kind: "approval", token, title, ...(saved && { planDocId: saved.id }), planMarkdown })
  const { approved, feedback = "" } = await answer
  if (run.isAborted()) return ""
  if (!approved) return planChangesMessage(feedback, channel)
  return planApprovedMessage(title, saved?.id ?? null, channel, leavePlanMode(chatId))
}

/** Answers whether the chat was in plan-first mode. */
function leavePlanMode(chatId: string): boolean {
  const chat = useAppStore.getState().chats[chatId]
  const isPlanning = chat?.permissionMode === "plan"
  if (!isPlanning && !chat?.cliPlanMode) return false
  useAppStore.setState((state) =>
    changeChat(state, chatId, {
      ...(isPlanning && { permissionMode: chat.prePlanPermissionMode ?? "auto", prePlanPermissionMode: undefined }),
      cliPlanMode: undefined,
    }),
  )
  return true
}
