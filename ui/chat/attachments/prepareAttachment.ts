import { extensionOf } from "../../../common/fileKinds.ts"
import type { Attachment } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { dataUrlPayload, mediaDataUrlMime } from "../../engine/attachments/dataUrls.ts"
import { downscaleImageForModel, normalizeImageAttachment } from "../../engine/attachments/pictures.ts"
import { fileDateOf, keepPrepared } from "../../engine/attachments/prepareForModel.ts"
import { prepareAudioAttachment } from "../../engine/attachments/sound.ts"
import { quietly } from "../../state/quietly.ts"
import { hideKeys } from "../../tools/hideKeys.ts"
import { attachmentKind } from "./attachmentKind.ts"
import type { AttachmentSource } from "./attachmentSource.ts"
import { readText } from "./readText.ts"

/** What is known of a file before anyone has read it. */
export function unreadAttachment({ name, bytes, path }: AttachmentSource, id: string): Attachment {
  return { id, name, kind: attachmentKind(name), bytes, ...(path ? { path } : {}) }
}

/** Adds the preview and what a model gets to see, hear or read of it. Never fails: at worst it is `unreadable`. */
export async function prepareAttachment(attachment: Attachment, source: AttachmentSource): Promise<Attachment> {
  try {
    switch (attachment.kind) {
      case "image":
        return await preparePicture(attachment, source)
      case "audio":
      case "video":
        return await prepareRecording(attachment, source)
      default:
        // The agent reads it from the disk.
        return attachment.path ? attachment : await prepareDocument(attachment, source)
    }
  } catch {
    return { ...attachment, unreadable: true }
  }
}

async function preparePicture(attachment: Attachment, source: AttachmentSource): Promise<Attachment> {
  const date = fileDateOf(attachment.path)
  const original = await source.readDataUrl()
  if (!original) return attachment.path ? attachment : { ...attachment, unreadable: true }
  const [dataUrl, modelUrl, path] = await Promise.all([
    downscaleImageForModel(original),
    normalizeImageAttachment(original),
    attachment.path ?? storePicture(original, attachment.name),
  ])
  // What cannot be decoded cannot be shown either.
  if (!modelUrl) return path ? { ...attachment, path } : { ...attachment, unreadable: true }
  if (!path) return { ...attachment, dataUrl, modelUrl }
  // A pasted one has only now got its file.
  keepPrepared(attachment.id, { modelUrl }, (await date) ?? (await fileDateOf(path)))
  return { ...attachment, path, dataUrl }
}

/** A pasted picture has no file yet. The agent needs one to work on it. */
async function storePicture(dataUrl: string, name: string): Promise<string | null | undefined> {
  const extension = extensionOf(name).slice(1) || mediaDataUrlMime(dataUrl).slice("image/".length)
  return quietly(getBridge()?.savePastedImage?.(dataUrlPayload(dataUrl), extension))
}

async function prepareRecording(attachment: Attachment, source: AttachmentSource): Promise<Attachment> {
  const original = await source.readDataUrl()
  const fromVideo = attachment.kind === "video"
  const modelAudio = original && (await prepareAudioAttachment(original, attachment.name, { fromVideo }))
  return modelAudio ? { ...attachment, modelAudio } : { ...attachment, unreadable: true }
}

async function prepareDocument(attachment: Attachment, { file }: AttachmentSource): Promise<Attachment> {
  const text = file && (await readText(file))
  if (!text) return { ...attachment, unreadable: true }
  const modelText = await hideKeys(text.text)
  return { ...attachment, modelText, ...(text.truncated ? { modelTextTruncated: true } : {}) }
}
