import { useEffect, useState } from "react"
import { getBridge } from "../../bridge.ts"
import { Modal, useEscape } from "../../shell/kit/index.ts"
import { quietly } from "../../state/quietly.ts"

interface PictureProps {
  name: string
  preview: string
  /** Of the whole picture, when there is a file. */
  path?: string | undefined
}

/** A small picture; a press opens it large. */
export function PictureThumbnail(props: PictureProps) {
  const [isOpen, setIsOpen] = useState(false)
  const { name, preview } = props
  return (
    <>
      <button type="button" className="thumbnail" title={name} onClick={() => setIsOpen(true)}>
        <img src={preview} alt={name} />
      </button>
      <Modal open={isOpen} onClose={() => setIsOpen(false)} label={name}>
        <LargePicture {...props} onClose={() => setIsOpen(false)} />
      </Modal>
    </>
  )
}

function LargePicture({ name, preview, path, onClose }: PictureProps & { onClose: () => void }) {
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
