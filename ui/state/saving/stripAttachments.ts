import {
  type Attachment,
  type Chat,
  type ChatMessage,
  MODEL_ONLY_ATTACHMENT_FIELDS,
} from "../../../common/records/chat.ts"
import { mapChanged, withFields } from "../changes.ts"

const modelOnly: Partial<Attachment> = Object.fromEntries(
  MODEL_ONLY_ATTACHMENT_FIELDS.map((field) => [field, undefined]),
)

/** The chat without what its attachments carry for a model alone: pages, sound and text of whole files. */
export function stripModelAttachmentData(chat: Chat): Chat {
  if (!Array.isArray(chat.messages)) return chat
  const messages = mapChanged<ChatMessage>(chat.messages, (message) =>
    message.attachments
      ? withFields(message, { attachments: mapChanged(message.attachments, (file) => withFields(file, modelOnly)) })
      : message,
  )
  return withFields(chat, { messages })
}
