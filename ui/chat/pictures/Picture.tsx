import "./pictures.css"
import { useState } from "react"
import { cx, Modal, useEscape } from "../../kit/index.ts"
import { usePictureFile } from "./usePictureFile.ts"

interface PictureProps {
  name: string
  /** What is shown until the whole picture has been read, and when it cannot be. */
  src: string
  /** Of the whole picture, when that is more than `src`. */
  path?: string | undefined
}

/** A picture in the transcript. A press opens it large. */
export function Picture({ className, ...picture }: PictureProps & { className?: string }) {
  const [isOpen, setIsOpen] = useState(false)
  const { name, src } = picture
  return (
    <>
      <button type="button" className="picture" title={name} aria-haspopup="dialog" onClick={() => setIsOpen(true)}>
        <img className={className} src={src} alt={name} onLoad={(event) => giveRoom(event.currentTarget)} />
      </button>
      <Modal open={isOpen} onClose={() => setIsOpen(false)} label={name}>
        <LargePicture {...picture} onClose={() => setIsOpen(false)} />
      </Modal>
    </>
  )
}

/** Many drawings have proportions and no size, for which the browser leaves no room. They take what there is. */
function giveRoom(image: HTMLImageElement): void {
  if (image.width === 0) image.width = 1000
}

/** So many times higher than wide, it is a page to be read and no photo: it scrolls instead of becoming small. */
const PAGE_RATIO = 2.5

function LargePicture({ name, src, path, onClose }: PictureProps & { onClose: () => void }) {
  const whole = usePictureFile(path)
  const [isPage, setIsPage] = useState(false)
  useEscape(true, onClose)
  return (
    <button type="button" className={cx("large-picture", isPage && "page")} title="Close" onClick={onClose}>
      <img
        src={whole ?? src}
        alt={name}
        onLoad={({ currentTarget: image }) => {
          giveRoom(image)
          setIsPage(image.naturalHeight > PAGE_RATIO * image.naturalWidth)
        }}
      />
    </button>
  )
}
