import type { Chat } from "../../common/records/chat.ts"
import type { ToolStep } from "../../common/records/tools.ts"

/** A step that the user has neither allowed nor denied. */
export function waitsForUser({ status, approval }: ToolStep): boolean {
  return status !== "error" && approval !== undefined && !approval.decided
}

/** Whether the running turn of a chat stands still until the user decides. */
export function awaitsPermission(chat: Pick<Chat, "messages"> | undefined): boolean {
  const segments = chat?.messages.findLast(({ role }) => role === "assistant")?.segments ?? []
  return segments.some((segment) => {
    if (segment.kind === "tools") return segment.steps.some(waitsForUser)
    return (segment.kind === "approval" || segment.kind === "task_approval") && !segment.decided
  })
}

export function hasFailed({ status, approval, ending }: ToolStep): boolean {
  return status === "error" || approval?.decided === "denied" || ending !== undefined
}
