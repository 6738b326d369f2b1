import type { Attachment, ChatMessage } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { withFields } from "../../state/changes.ts"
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

/**
 * The messages as they are sent: the newest with all that came with it, and the ones before with the newest pictures and,
 * for a model that listens, the newest recording. Whatever is older would be paid for with every further message; the
 * model can still look at a picture on the disk.
 */
export async function withPreparedAttachments(
  messages: readonly ChatMessage[],
  hearing: boolean,
): Promise<readonly ChatMessage[]> {
  const ofUser = messages.filter(({ role }) => role === "user")
  const justSent = new Set(ofUser.at(-1)?.attachments)
  const newestFirst = ofUser
    .flatMap(({ attachments = [] }) => attachments)
    .filter(({ unreadable }) => !unreadable)
    .reverse()
  const newest = (max: number, isMeant: (attachment: Attachment) => boolean) =>
    newestFirst.filter(isMeant).filter((one, place) => place < max || justSent.has(one))
  const pictures = newest(MAX_PICTURES, isPicture)
  const recordings = hearing ? newest(MAX_RECORDINGS, isRecording) : []
  const isMissing = (attachment: Attachment) => attachment.path && !prepared.has(attachment)
  await Promise.all([
    ...pictures.filter((one) => !one.modelUrl && isMissing(one)).map(preparePicture),
    ...recordings.filter((one) => !one.modelAudio && isMissing(one)).map(prepareRecording),
  ])
  const sent = new Set([...pictures, ...recordings])
  const asSent = (attachment: Attachment): Attachment => {
    if (!sent.has(attachment)) return withoutMedia(attachment, hearing)
    const ready = prepared.get(attachment) ?? attachment
    return isRecording(ready) && !ready.modelAudio ? { ...ready, unreadable: true } : ready
  }
  return messages.map((message) =>
    message.attachments?.length ? { ...message, attachments: message.attachments.map(asSent) } : message,
  )
}

const isPicture = ({ kind, path, modelUrl }: Attachment) => kind === "image" && Boolean(path || modelUrl)
const isRecording = ({ kind }: Attachment) => kind === "audio" || kind === "video"

function withoutMedia(attachment: Attachment, hearing: boolean): Attachment {
  // One without a file could not be looked at again.
  if (attachment.modelUrl && attachment.path) return withFields(attachment, { modelUrl: undefined })
  return hearing && attachment.modelAudio ? withFields(attachment, { modelAudio: undefined }) : attachment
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
