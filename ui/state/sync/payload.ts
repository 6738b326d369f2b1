import { unsentFields } from "../../../common/chats/chatFields.ts"
import { isRecord, type JsonRecord, listOf, parseJson, textOf } from "../../../common/json.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { withFields } from "../changes.ts"
import { findChatPlacement } from "../placement.ts"
import { stripModelData } from "../saving/stripAttachments.ts"

/** Where a chat is filed, so that another device can file it alike. */
export interface ChatPlacement {
  readonly projectId: string
  readonly projectName: string
  readonly groupId?: string
  readonly groupName?: string
  readonly groupColor?: string
}

/** What makes sense on one computer alone, with a field of older versions. */
const SYNC_LOCAL_FIELDS = [...unsentFields, "claudeSessionInherited"]

/** Shared chats travel by co-editing; the others belong to this computer. */
export function isSyncableChat(chat: Chat | undefined): chat is Chat {
  return Boolean(chat && !chat.isAssistant && !chat.sharedDocId && !chat.libraryDocId && !chat.cloudDocId)
}

/** So long are the parts of a payload. */
const PART_LENGTH = 100_000

/**
 * The chat as JSON, in parts that the host joins: to write a long chat at once, or to hold it in one text, would hold up
 * the page. `rest` is awaited between the messages.
 */
export async function serializeChatForSync(
  chat: Chat,
  projects: readonly Project[],
  rest: () => Promise<void> | undefined,
): Promise<readonly string[]> {
  const fields: Record<string, unknown> = { ...chat }
  for (const field of ["messages", ...SYNC_LOCAL_FIELDS]) delete fields[field]
  const placement = placementForSync(chat, projects)
  const head = JSON.stringify(placement ? { ...fields, _placement: placement } : fields)
  const parts: string[] = []
  let part = `${head.slice(0, -1)},"messages":[`
  for (const [index, message] of chat.messages.entries()) {
    const sent = stripModelData(message.streaming ? { ...message, streaming: false } : message)
    part += `${index > 0 ? "," : ""}${JSON.stringify(sent)}`
    if (part.length > PART_LENGTH) {
      parts.push(part)
      part = ""
    }
    await rest()
  }
  return [...parts, `${part}]}`]
}

function placementForSync(chat: Chat, projects: readonly Project[]): ChatPlacement | undefined {
  const project = projects.find(({ id }) => id === chat.projectId)
  if (!project) return undefined
  const groupId = findChatPlacement([project], chat.id)?.groupId
  const group = project.groups.find(({ id }) => id === groupId)
  return {
    projectId: project.id,
    projectName: project.name,
    ...(group ? { groupId: group.id, groupName: group.name, groupColor: group.color } : {}),
  }
}

export interface SyncedChat {
  readonly chat: Chat
  readonly placement: ChatPlacement | undefined
  /** It is here already, and stays where it is. */
  readonly isFiled?: boolean
}

/** A chat as the server holds it. Undefined for a payload that is none. */
export function parseSyncedChat(id: string, payload: unknown, now: number): SyncedChat | undefined {
  const parsed = parseJson(textOf(payload))
  if (!isRecord(parsed)) return undefined
  const { _placement, ...fields } = parsed
  const updatedAt = typeof fields.updatedAt === "number" ? fields.updatedAt : 0
  const chat = {
    ...fields,
    id,
    messages: listOf(fields.messages),
    artifacts: listOf(fields.artifacts),
    updatedAt,
    createdAt: typeof fields.createdAt === "number" ? fields.createdAt : updatedAt || now,
    title: typeof fields.title === "string" ? fields.title : "Chat",
    // The list was written by the same application, from a chat of its own.
  } as unknown as Chat
  // Its session stays on the other computer.
  return { chat: withFields(chat, { cliSessionBorrowed: undefined }), placement: parseChatPlacement(_placement) }
}

function parseChatPlacement(value: unknown): ChatPlacement | undefined {
  if (!isRecord(value)) return undefined
  const projectId = textOf(value.projectId)
  const projectName = textOf(value.projectName).trim()
  return projectId && projectName ? { projectId, projectName, ...groupOf(value) } : undefined
}

function groupOf(value: JsonRecord): Pick<ChatPlacement, "groupId" | "groupName" | "groupColor"> {
  const groupId = textOf(value.groupId)
  const groupName = textOf(value.groupName).trim()
  const groupColor = textOf(value.groupColor)
  return groupId && groupName ? { groupId, groupName, ...(groupColor ? { groupColor } : {}) } : {}
}
