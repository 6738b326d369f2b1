import {
  type Attachment,
  type Chat,
  type ChatMessage,
  type MessageSegment,
  MODEL_ONLY_ATTACHMENT_FIELDS,
} from "../../../common/records/chat.ts"
import { mapChanged, withFields } from "../changes.ts"

const modelOnly: Partial<Attachment> = Object.fromEntries(
  MODEL_ONLY_ATTACHMENT_FIELDS.map((field) => [field, undefined]),
)

/** The chat without what is for a model alone, pages, sound and text of whole files, and without the pictures of steps. */
export function stripModelAttachmentData(chat: Chat): Chat {
  if (!Array.isArray(chat.messages)) return chat
  return withFields(chat, { messages: mapChanged(chat.messages, stripModelData) })
}

export function stripModelData(message: ChatMessage): ChatMessage {
  return withFields(message, {
    segments: mapChanged(message.segments, withoutPictures),
    ...(message.attachments && {
      attachments: mapChanged(message.attachments, (file) => withFields(file, modelOnly)),
    }),
  })
}

function withoutPictures(segment: MessageSegment): MessageSegment {
  if (segment.kind !== "tools") return segment
  return withFields(segment, { steps: mapChanged(segment.steps, (step) => withFields(step, { picture: undefined })) })
}
