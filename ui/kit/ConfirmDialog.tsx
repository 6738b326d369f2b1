import { TriangleAlert } from "lucide-react"
import { type ReactNode, useId } from "react"
import { Button, type ButtonProps } from "./Button.tsx"
import { Answers } from "./Consent.tsx"
import { cx } from "./cx.ts"
import { useEscape } from "./escape.ts"
import { Modal } from "./Modal.tsx"

export interface ConfirmDialogProps {
  open: boolean
  title: string
  message?: ReactNode
  confirmLabel?: string
  cancelLabel?: string
  danger?: boolean
  /** Followed by `onClose`. */
  onConfirm: () => void
  onClose: () => void
  icon?: ReactNode
  confirmVariant?: ButtonProps["variant"]
  /** Somebody else than the user has brought it up, who may be about to press something. */
  unbidden?: boolean
}

export function ConfirmDialog({
  open,
  title,
  message,
  confirmLabel = "Confirm",
  cancelLabel = "Cancel",
  danger = false,
  onConfirm,
  onClose,
  icon = <TriangleAlert className="i" />,
  confirmVariant = danger ? "danger" : "primary",
  unbidden = false,
}: ConfirmDialogProps) {
  const id = useId()
  useEscape(open, onClose)
  const confirm = () => {
    onConfirm()
    onClose()
  }
  return (
    <Modal
      open={open}
      onClose={onClose}
      // An alert is read out as it appears, a dialog as the keyboard moves into it.
      role={unbidden ? "alertdialog" : "dialog"}
      label={title}
      describedBy={id}
      unbidden={unbidden}
    >
      <section className="dialog">
        <header>
          <i className={cx("tile-icon", danger ? "danger" : confirmVariant === "primary" && "accent")}>{icon}</i>
          <div>
            <h2>{title}</h2>
            {message && <p id={id}>{message}</p>}
          </div>
        </header>
        {unbidden ? (
          <footer>
            <Answers
              size="sm"
              refuse={cancelLabel}
              agree={confirmLabel}
              danger={danger}
              onAnswer={(agreed) => (agreed ? confirm() : onClose())}
            />
          </footer>
        ) : (
          <footer>
            <Button variant="ghost" size="sm" onClick={onClose}>
              {cancelLabel}
            </Button>
            <Button variant={confirmVariant} size="sm" data-autofocus={danger ? undefined : true} onClick={confirm}>
              {confirmLabel}
            </Button>
          </footer>
        )}
      </section>
    </Modal>
  )
}
