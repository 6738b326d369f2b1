import type { Attachment, ChatMessage } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { normalizeImageAttachment } from "./pictures.ts"
import { prepareAudioAttachment } from "./sound.ts"

const MAX_PICTURES = 8
const MAX_RECORDINGS = 1

/**
 * What a model gets of attachments that were read from disk again: it is not kept with the chat. Held as long as the
 * attachment's record lives, and never put into the store, which would save and draw the chat again for it.
 */
const prepared = new WeakMap<Attachment, Attachment>()

/** The messages with the newest pictures, and for a model that listens the newest recording, ready to be sent. */
export async function withPreparedAttachments(
  messages: readonly ChatMessage[],
  hearing: boolean,
): Promise<readonly ChatMessage[]> {
  const attachments = messages
    .filter(({ role }) => role === "user")
    .flatMap((message) => message.attachments ?? [])
    .filter((attachment) => attachment.path && !attachment.unreadable && !prepared.has(attachment))
    .reverse()
  const pictures = attachments.filter(({ kind, modelUrl }) => kind === "image" && !modelUrl)
  const recordings = attachments.filter(
    ({ kind, modelAudio }) => hearing && (kind === "audio" || kind === "video") && !modelAudio,
  )
  await Promise.all([
    ...pictures.slice(0, MAX_PICTURES).map(preparePicture),
    ...recordings.slice(0, MAX_RECORDINGS).map(prepareRecording),
  ])
  return messages.map((message) =>
    message.attachments?.some((attachment) => prepared.has(attachment))
      ? { ...message, attachments: message.attachments.map((attachment) => prepared.get(attachment) ?? attachment) }
      : message,
  )
}

async function preparePicture(attachment: Attachment): Promise<void> {
  const dataUrl = await quietly(getBridge()?.readImageDataUrl?.(attachment.path!))
  const modelUrl = dataUrl ? await normalizeImageAttachment(dataUrl) : null
  if (modelUrl) prepared.set(attachment, { ...attachment, modelUrl })
}

async function prepareRecording(attachment: Attachment): Promise<void> {
  const { path, name, kind } = attachment
  const dataUrl = await quietly(getBridge()?.readMediaDataUrl?.(path!))
  const modelAudio = dataUrl ? await prepareAudioAttachment(dataUrl, name, { fromVideo: kind === "video" }) : null
  if (modelAudio) prepared.set(attachment, { ...attachment, modelAudio })
}
