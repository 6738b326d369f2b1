import { useEffect, useState } from "react"
import type { Attachment } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { FileTypeIcon } from "../../shell/icons/FileTypeIcon.tsx"
import { Modal, useEscape } from "../../shell/kit/index.ts"
import { quietly } from "../../state/quietly.ts"

interface AttachmentViewProps {
  attachment: Attachment
  /** A path that came from somebody else could name any file of this computer, so it is never read. */
  isOwn: boolean
}

/** A file that was sent with a message. A press opens a picture large. */
export function AttachmentView({ attachment, isOwn }: AttachmentViewProps) {
  const [isOpen, setIsOpen] = useState(false)
  const { name, dataUrl, path, kind } = attachment
  if (kind !== "image" || !dataUrl) {
    return (
      <span className="file-chip" title={isOwn ? (path ?? name) : name}>
        <FileTypeIcon name={name} /> <span className="cut">{name}</span>
      </span>
    )
  }
  return (
    <>
      <button type="button" className="thumbnail" title={name} onClick={() => setIsOpen(true)}>
        <img src={dataUrl} alt={name} />
      </button>
      <Modal open={isOpen} onClose={() => setIsOpen(false)} label={name}>
        <LargePicture name={name} preview={dataUrl} path={isOwn ? path : undefined} onClose={() => setIsOpen(false)} />
      </Modal>
    </>
  )
}

interface LargePictureProps {
  name: string
  preview: string
  path: string | undefined
  onClose: () => void
}

function LargePicture({ name, preview, path, onClose }: LargePictureProps) {
  const [whole, setWhole] = useState<string | null>()
  useEscape(true, onClose)
  useEffect(() => {
    if (path) void quietly(getBridge()?.readImageDataUrl?.(path)).then(setWhole)
  }, [path])
  return (
    <button type="button" className="large-picture" title="Close" onClick={onClose}>
      <img src={whole ?? preview} alt={name} />
    </button>
  )
}
