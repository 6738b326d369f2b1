import { mergeEdits } from "../../../common/mergeEdits.ts"
import type { Unsaved } from "../../../common/records/workspace.ts"

/** What a form belongs to: the kind of record and its id, or the place where a new one is written. */
export type FormKey =
  `${"automation" | "brain" | "import" | "instructions" | "message" | "note" | "playbook" | "reply" | "report" | "request" | "routine" | "run" | "team" | "workflow"}:${string}`

/** Each account has schedules of its own. */
export const automationKey = (account: { readonly id: string } | null, workflowId: string): FormKey =>
  `automation:${account?.id ?? ""}:${workflowId}`

/** What is typed into a message of a chat, or on the card that it has at this place. */
export const messageKey = (chatId: string, messageId: string, card?: number): FormKey =>
  `message:${chatId}:${messageId}${card === undefined ? "" : `:${card}`}`

/** The forms that belong to a chat, which go where it goes. */
export const formsOfChats = (unsaved: Readonly<Record<string, Unsaved>>, chatIds: ReadonlySet<string>) =>
  Object.keys(unsaved).filter((key) => {
    const [kind = "", id = ""] = key.split(":")
    return ["message", "reply", "report"].includes(kind) && chatIds.has(id)
  })

/** What the form shows. What others have saved meanwhile is in it, so that saving it takes nothing back unseen. */
export function shownForm<Form extends object>(unsaved: Unsaved | undefined, stored: Form): Form {
  if (!unsaved) return stored
  // The key names one form, and only that form writes it.
  const { from, now, isSaving } = unsaved as Unsaved<Form>
  return isSaving || from === stored ? now : mergeEdits(from, stored, now)
}

/** The form that was typed into last, of those whose keys begin so. */
export function latestUnsaved(unsaved: Readonly<Record<string, Unsaved>>, beginning: string): string | undefined {
  return Object.keys(unsaved).findLast((key) => key.startsWith(beginning))
}
