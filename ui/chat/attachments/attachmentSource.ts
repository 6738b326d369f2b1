import { MEDIA_IPC_MAX_BYTES } from "../../../common/fileKinds.ts"
import type { PickedFile } from "../../../common/records/attachments.ts"
import { getBridge } from "../../bridge.ts"

/** A file on its way into a message: chosen in the system's dialog, dropped or pasted. */
export interface AttachmentSource {
  readonly name: string
  readonly bytes: number
  readonly path?: string
  /** The whole file. Null when it cannot be read or is too large to be read at once. */
  readonly readDataUrl: () => Promise<string | null>
  /** Of what was dropped, where a folder looks like a file. */
  readonly isFolder?: () => Promise<boolean>
  /** Only of files that came without a path. */
  readonly file?: File
}

export function pickedSource({ path, name, bytes, isImage, isMedia }: PickedFile): AttachmentSource {
  return {
    name,
    bytes,
    path,
    async readDataUrl() {
      const bridge = getBridge()
      const read = isImage ? bridge?.readImageDataUrl : isMedia ? bridge?.readMediaDataUrl : undefined
      return (await read?.(path)) ?? null
    },
  }
}

export function fileSource(file: File): AttachmentSource {
  const path = getBridge()?.pathForFile?.(file)
  return {
    name: file.name || "file",
    bytes: file.size,
    ...(path ? { path } : { file }),
    readDataUrl: () => readAsDataUrl(file),
    isFolder: () => isFolder(file),
  }
}

/** The browser finds no content where a folder is. */
function isFolder(file: File): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => false,
      (error) => error instanceof DOMException && error.name === "NotFoundError",
    )
}

function readAsDataUrl(file: File): Promise<string | null> {
  if (file.size > MEDIA_IPC_MAX_BYTES) return Promise.resolve(null)
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(typeof reader.result === "string" ? reader.result : null)
    // A folder, or a file that was moved away meanwhile.
    reader.onerror = () => resolve(null)
    reader.readAsDataURL(file)
  })
}
