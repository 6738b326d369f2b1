import type { Attachment } from "../../../common/records/chat.ts"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"

export const hasPreview = ({ kind, dataUrl }: Attachment): boolean => kind === "image" && Boolean(dataUrl)

interface AttachmentViewProps {
  attachment: Attachment
  /** A path that came from somebody else means nothing on this computer. */
  isOwn: boolean
}

/** A file that was sent with a message. */
export function AttachmentView({ attachment, isOwn }: AttachmentViewProps) {
  const { name, dataUrl, path, kind } = attachment
  if (kind !== "image" || !dataUrl) {
    return (
      <span className="file-chip" title={isOwn ? (path ?? name) : name}>
        <FileTypeIcon name={name} /> <span className="cut">{name}</span>
      </span>
    )
  }
  return <img className="thumbnail" src={dataUrl} alt={name} title={name} />
}
