import type { Chat, ChatMessage, MessageSegment, SendOptions } from "../../common/records/chat.ts"
import { connectorsById } from "../models/connectors.ts"
import { changeChat } from "./changes.ts"
import { chatTitleFromPrompt } from "./chatTitle.ts"
import type { WorkspaceState } from "./workspaceState.ts"

interface Sent {
  readonly userMessageId: string
  readonly messageId: string
  readonly now: number
}

/** Appends what the user sent and the empty answer that a turn will fill, and marks the chat as answering. */
export function withSentMessage(
  state: Pick<WorkspaceState, "chats" | "streaming">,
  chatId: string,
  text: string,
  options: SendOptions,
  { userMessageId, messageId, now }: Sent,
): Partial<WorkspaceState> {
  return {
    ...changeChat(state, chatId, (chat) => ({
      ...(needsTitle(chat) ? { title: chatTitleFromPrompt(text) } : {}),
      ...mentionedApps(chat, options),
      // It is still there when the application was closed during the answer before.
      liveTurnCostUsd: undefined,
      messages: [
        ...chat.messages,
        userMessage(userMessageId, text, options, now),
        {
          ...{ id: messageId, role: "assistant", segments: [], createdAt: now, madeHere: true },
          ...{ streaming: true, model: chat.model },
        },
      ],
      updatedAt: now,
    })),
    streaming: { ...state.streaming, [chatId]: true },
  }
}

function userMessage(
  id: string,
  text: string,
  { context = [], attachments, mentions }: SendOptions,
  createdAt: number,
): ChatMessage {
  const segments: MessageSegment[] = context.map((item) => ({ kind: "context", ...item }))
  return {
    id,
    role: "user",
    segments: [...segments, { kind: "text", text }],
    createdAt,
    ...(attachments?.length ? { attachments } : {}),
    ...(mentions?.length ? { mentions } : {}),
  }
}

function needsTitle(chat: Chat): boolean {
  return chat.messages.length === 0 && !chat.titleSetByUser && !chat.autoTitled
}

/** Mentioning a connected app lets the chat use its tools from now on. */
function mentionedApps(chat: Chat, { mentions = [] }: SendOptions): Partial<Chat> {
  const apps = mentions.flatMap(({ kind, ref }) => (kind === "app" && connectorsById.has(ref) ? [ref] : []))
  return apps.length > 0 ? { activeConnectors: [...new Set([...(chat.activeConnectors ?? []), ...apps])] } : {}
}
