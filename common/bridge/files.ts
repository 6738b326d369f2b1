import type { PickedFile } from "../records/attachments.ts"
import type { StageResult } from "../records/automation.ts"
import { local, request } from "./kinds.ts"

export const files = {
  pickFolder: request<() => string | null>(),
  /** The whole path of a folder that somebody has written, "~" for their own, or from `root`; null when there is none. */
  findFolder: request<(path: string, root?: string) => string | null>(),
  pickAttachments: request<() => readonly PickedFile[]>(),
  savePastedImage: request<(base64: string, ext: string) => string | null>(),
  readImageDataUrl: request<(path: string) => string | null>(),
  readMediaDataUrl: request<(path: string) => string | null>(),
  pathForFile: local<(file: unknown) => string | null>(),
  stageFiles: request<(paths: readonly string[], root: string) => StageResult>(),
}
