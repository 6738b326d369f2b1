import { stat } from "node:fs/promises"
import { basename, win32 } from "node:path"
import { customAlphabet } from "nanoid"
import {
  extensionOf,
  IMAGE_EXTS,
  imageMimeFor,
  MEDIA_EXTS,
  MEDIA_IPC_MAX_BYTES,
  mediaMimeFor,
} from "../../common/fileKinds.ts"
import type { PickedFile } from "../../common/records/attachments.ts"
import { whileAnswering } from "../files/answering.ts"
import { writeAtomic } from "../files/writeAtomic.ts"
import type { Host } from "../host.ts"
import { fileAsDataUrl } from "./dataUrl.ts"

const PASTED_MAX_CHARACTERS = 24_000_000
const PASTED = "pasted-"
const PASTED_EXTS = new Set(["png", "jpg", "jpeg", "gif", "webp"])

const randomBase36 = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 4)

export async function pickAttachments(host: Host): Promise<readonly PickedFile[]> {
  const paths = await host.shell.dialogs.openFiles({ title: "Attach files", multiple: true }).catch(() => [])
  return Promise.all(paths.map(describePicked))
}

/** Without its content, or the files would show in the message box only once all of them are read. */
async function describePicked(path: string): Promise<PickedFile> {
  const ext = extensionOf(path)
  return {
    path,
    name: basename(path),
    bytes: await whileAnswering([path], () => stat(path)).then(
      ({ size }) => size,
      () => 0,
    ),
    isImage: IMAGE_EXTS.has(ext),
    isMedia: MEDIA_EXTS.has(ext),
  }
}

export async function readImageDataUrl(host: Host, path: unknown): Promise<string | null> {
  const picture = await imageDataUrl(path)
  // Chats name pasted pictures by their whole path. The folder that holds them may have moved, as after a backup.
  const name = typeof path === "string" ? win32.basename(path) : ""
  if (picture || !name.startsWith(PASTED)) return picture
  return imageDataUrl(host.dataFile(`attachments/${name}`))
}

async function imageDataUrl(path: unknown): Promise<string | null> {
  if (typeof path !== "string" || !IMAGE_EXTS.has(extensionOf(path))) return null
  return fileAsDataUrl(path, imageMimeFor(extensionOf(path)), MEDIA_IPC_MAX_BYTES)
}

export async function readMediaDataUrl(path: unknown): Promise<string | null> {
  if (typeof path !== "string" || !MEDIA_EXTS.has(extensionOf(path))) return null
  return fileAsDataUrl(path, mediaMimeFor(extensionOf(path)), MEDIA_IPC_MAX_BYTES)
}

/** Answers where the picture was stored, so that later turns find it again. */
export async function savePastedImage(host: Host, base64: unknown, ext: unknown): Promise<string | null> {
  if (typeof base64 !== "string" || base64.length > PASTED_MAX_CHARACTERS) return null
  const wanted = String(ext).toLowerCase()
  const name = `${PASTED}${Date.now().toString(36)}${randomBase36()}.${PASTED_EXTS.has(wanted) ? wanted : "png"}`
  const path = host.dataFile(`attachments/${name}`)
  return writeAtomic(path, Buffer.from(base64, "base64")).then(
    () => path,
    () => null,
  )
}
