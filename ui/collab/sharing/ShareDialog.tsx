import { UserRoundPlus, X } from "lucide-react"
import type { ReactNode } from "react"
import { IconButton, Modal, useEscape } from "../../kit/index.ts"

interface ShareDialogProps {
  title: string
  /** What those get who are added. */
  note: string
  onClose: () => void
  children: ReactNode
}

/** The frame of the dialogs in which one chooses who gets something. */
export function ShareDialog({ title, note, onClose, children }: ShareDialogProps) {
  useEscape(true, onClose)
  return (
    <Modal open onClose={onClose} label={title}>
      <section className="dialog share-dialog">
        <header>
          <i className="tile-icon">
            <UserRoundPlus className="i" />
          </i>
          <div className="grow">
            <h2>{title}</h2>
            <p>{note}</p>
          </div>
          <IconButton title="Close" onClick={onClose}>
            <X className="i" />
          </IconButton>
        </header>
        {children}
      </section>
    </Modal>
  )
}
