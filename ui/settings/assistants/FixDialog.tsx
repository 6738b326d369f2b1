import { Wrench } from "lucide-react"
import { Button, Modal, useEscape } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"

interface FixDialogProps {
  /** Null: closed. */
  steps: string | null
  onRetry: () => void
  onClose: () => void
}

/** The steps by which a failed set-up can be finished by hand. */
export function FixDialog({ steps, onRetry, onClose }: FixDialogProps) {
  useEscape(steps !== null, onClose)
  return (
    <Modal open={steps !== null} onClose={onClose} align="top" label="How to finish setting up">
      <section className="dialog">
        <header>
          <i className="tile-icon">
            <Wrench className="i" />
          </i>
          <div>
            <h2>How to finish setting up</h2>
            <p>Steps tailored to what went wrong. Run them, then press Retry on the card.</p>
          </div>
        </header>
        <div className="fix-steps">{steps}</div>
        <footer>
          <Button variant="subtle" onClick={onClose}>
            Close
          </Button>
          <Button variant="ghost" onClick={() => void quietly(navigator.clipboard.writeText(steps ?? ""))}>
            Copy
          </Button>
          <Button
            onClick={() => {
              onClose()
              onRetry()
            }}
          >
            Retry now
          </Button>
        </footer>
      </section>
    </Modal>
  )
}
