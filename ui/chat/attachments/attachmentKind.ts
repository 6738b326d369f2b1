import { extensionOf, IMAGE_EXTS, isAudioFileName, isVideoFileName } from "../../../common/fileKinds.ts"
import type { AttachmentKind } from "../../../common/records/chat.ts"
import { fileBadgeKind } from "../../kit/display/fileBadges.ts"

/** What kind of attachment a file makes, by its name. */
export function attachmentKind(name: string): AttachmentKind {
  const extension = extensionOf(name)
  if (IMAGE_EXTS.has(extension)) return "image"
  if (isAudioFileName(name)) return "audio"
  if (isVideoFileName(name)) return "video"
  if (extension === ".pdf") return "pdf"
  const badge = fileBadgeKind(name)
  return badge === "doc" || badge === "xls" || badge === "ppt" ? "doc" : "file"
}
