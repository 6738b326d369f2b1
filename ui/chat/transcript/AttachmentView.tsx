import type { Attachment } from "../../../common/records/chat.ts"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"
import { Picture } from "../pictures/Picture.tsx"

export const hasPreview = ({ kind, dataUrl }: Attachment): boolean => kind === "image" && Boolean(dataUrl)

interface AttachmentViewProps {
  attachment: Attachment
  /** A path that came from somebody else could name any file of this computer, so it is never read. */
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
  return <Picture className="thumbnail" name={name} src={dataUrl} path={isOwn ? path : undefined} />
}
