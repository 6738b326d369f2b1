import type { Chat, MessageSegment, SuggestedTask } from "../../common/records/chat.ts"
import type { ToolApproval } from "../../common/records/tools.ts"
import { changeMessage, mapChanged, withFields } from "./changes.ts"

type Edit = (segment: MessageSegment) => MessageSegment

/** The fields of a chat in which segments of one message change. */
export function changeSegments(
  chat: Chat,
  messageId: string,
  edit: (segment: MessageSegment, index: number) => MessageSegment,
): Partial<Chat> {
  return changeMessage(chat, messageId, ({ segments }) => ({ segments: mapChanged(segments, edit) }))
}

/** Edits the segments of all chats. Chats, messages and segments without a change keep their identity. */
export function changeEverySegment(chats: Readonly<Record<string, Chat>>, edit: Edit): Readonly<Record<string, Chat>> {
  const changed = Object.values(chats).flatMap((chat) => {
    const messages = mapChanged(chat.messages, (message) =>
      withFields(message, { segments: mapChanged(message.segments, edit) }),
    )
    return messages === chat.messages ? [] : [[chat.id, { ...chat, messages }] as const]
  })
  return changed.length > 0 ? { ...chats, ...Object.fromEntries(changed) } : chats
}

/** Decides the waiting card of the token. A decision is final. */
export function withDecision(
  segment: MessageSegment,
  kind: "approval" | "task_approval",
  token: string,
  approved: boolean,
): MessageSegment {
  if (segment.kind !== kind || segment.token !== token || segment.decided) return segment
  return { ...segment, decided: approved ? "approved" : "declined" }
}

export function withToolDecision(segment: MessageSegment, token: string, approved: boolean): MessageSegment {
  if (segment.kind !== "tools") return segment
  const steps = mapChanged(segment.steps, (step) =>
    step.approval?.token === token && !step.approval.decided
      ? { ...step, approval: withOutcome(step.approval, approved) }
      : step,
  )
  return steps === segment.steps ? segment : { ...segment, steps }
}

/** The card is gone, and with it the need for a text that may be as long as a file. */
const withOutcome = (approval: ToolApproval, approved: boolean): ToolApproval => ({
  ...approval,
  command: approval.command.slice(0, KEPT_CHARS),
  decided: approved ? "approved" : "denied",
})
const KEPT_CHARS = 400

/** Changes a suggested task while it is still open. */
export function withTask(segment: MessageSegment, taskId: string, fields: Partial<SuggestedTask>): MessageSegment {
  if (segment.kind !== "tasks") return segment
  const tasks = mapChanged(segment.tasks, (task) =>
    task.id === taskId && task.status === "pending" ? { ...task, ...fields } : task,
  )
  return tasks === segment.tasks ? segment : { ...segment, tasks }
}
