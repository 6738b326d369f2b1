import { Check } from "lucide-react"
import { useState } from "react"
import type { CloudRunProgress } from "../../../common/records/automation.ts"
import { MarkdownView } from "../../chat/index.ts"
import { Button, Spinner, TextBox } from "../../kit/index.ts"
import type { FormKey } from "../../state/unsaved/unsaved.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"

export const NO_NOTE = { text: "" }

/** What is to be different after one step is no answer to the next. */
export const heldStepKey = (runId: string, { step_index }: CloudRunProgress): FormKey => `run:${runId}:${step_index}`

interface RunApprovalCardProps {
  runId: string
  run: CloudRunProgress
  isBusy: boolean
  onDecide: (approve: boolean, note?: string) => Promise<boolean>
}

export function RunApprovalCard({ runId, run, isBusy, onDecide }: RunApprovalCardProps) {
  const { awaiting_step_title, awaiting_output } = run
  const { form, isEdited, change, discard, save } = useUnsaved(heldStepKey(runId, run), NO_NOTE)
  const { text: note } = form
  const [isOpened, setIsOpened] = useState(false)
  const decide = (approve: boolean) =>
    save(async () => ((await onDecide(approve, approve ? undefined : note)) ? form : null))
  const cancel = () => {
    setIsOpened(false)
    discard()
  }
  return (
    <section className="card run-approval">
      <h3>Waiting for you{awaiting_step_title && ` after “${awaiting_step_title}”`}</h3>
      <p>
        The run is holding here. Approve to carry on to the next step, or send it back with notes — it keeps going
        either way, using what you say.
      </p>
      {awaiting_output && (
        <div className="held-result">
          <MarkdownView text={awaiting_output} />
        </div>
      )}
      {!isOpened && !isEdited ? (
        <footer>
          <Button variant="ghost" disabled={isBusy} onClick={() => setIsOpened(true)}>
            Request changes
          </Button>
          <Button disabled={isBusy} onClick={() => void decide(true)}>
            {isBusy ? <Spinner /> : <Check className="i i14" />} Approve and continue
          </Button>
        </footer>
      ) : (
        <>
          <label className="field area">
            <TextBox
              autoFocus
              rows={3}
              aria-label="What should be different?"
              placeholder="What should be different? This goes to the next step as your instruction."
              value={note}
              onChange={({ currentTarget }) => change({ text: currentTarget.value })}
            />
          </label>
          <footer>
            <Button variant="ghost" disabled={isBusy} onClick={cancel}>
              Cancel
            </Button>
            <Button
              disabled={isBusy || !note.trim()}
              title={note.trim() ? undefined : "Say what to change — the next step needs something to act on"}
              onClick={() => void decide(false)}
            >
              {isBusy && <Spinner />} Send back with notes
            </Button>
          </footer>
        </>
      )}
    </section>
  )
}
