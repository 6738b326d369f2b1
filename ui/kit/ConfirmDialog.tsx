import { TriangleAlert } from "lucide-react"
import type { ReactNode } from "react"
import { Button, type ButtonProps } from "./Button.tsx"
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
}: ConfirmDialogProps) {
  useEscape(open, onClose)
  return (
    <Modal open={open} onClose={onClose} role="alertdialog" label={title}>
      <section className="dialog">
        <header>
          <i className={cx("tile-icon", danger ? "danger" : confirmVariant === "primary" && "accent")}>{icon}</i>
          <div>
            <h2>{title}</h2>
            {message && <p>{message}</p>}
          </div>
        </header>
        <footer>
          <Button variant="ghost" size="sm" onClick={onClose}>
            {cancelLabel}
          </Button>
          <Button
            variant={confirmVariant}
            size="sm"
            data-autofocus={danger ? undefined : true}
            onClick={() => {
              onConfirm()
              onClose()
            }}
          >
            {confirmLabel}
          </Button>
        </footer>
      </section>
    </Modal>
  )
}
