import { FileInput } from "lucide-react"
import { useState } from "react"
import type { KeyImportTarget, SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { FormButtons, FormCard } from "../../kit/FormCard.tsx"
import { Button, TextBox } from "../../kit/index.ts"

/** Where the keys go: into a group that there is, or into one that is made from the label. */
export type NewKeys = KeyImportTarget

interface AddKeysFormProps {
  /** Null for a new group. */
  target: SavedKeyGroupListing | null
  isBusy: boolean
  canSave: boolean
  onSave: (keys: NewKeys, text: string) => void
  onImportFile: (keys: NewKeys) => void
  onCancel: () => void
}

export function AddKeysForm({ target, isBusy, canSave, onSave, onImportFile, onCancel }: AddKeysFormProps) {
  const [label, setLabel] = useState("")
  const [host, setHost] = useState("")
  const [text, setText] = useState("")
  const isNamed = target !== null || label.trim() !== ""
  const keys: NewKeys = target
    ? { group: target.id, label: target.label, ...(target.host ? { host: target.host } : {}) }
    : { label, ...(host ? { host } : {}) }

  const save = () => {
    if (canSave && isNamed && text.trim()) onSave(keys, text)
  }

  return (
    <FormCard onSubmit={save}>
      {target ? (
        <h3>{target.label}</h3>
      ) : (
        <div className="pair">
          <label className="field">
            <input
              // biome-ignore lint/a11y/noAutofocus: the button that opened the form is gone
              autoFocus
              aria-label="What app is this for"
              placeholder="What app is this for"
              value={label}
              onChange={(event) => setLabel(event.currentTarget.value)}
            />
          </label>
          <label className="field">
            <input
              aria-label="Service address"
              placeholder="Service address (optional)"
              spellCheck={false}
              value={host}
              onChange={(event) => setHost(event.currentTarget.value)}
            />
          </label>
        </div>
      )}
      <label className="field area mono">
        <TextBox
          autoFocus={target !== null}
          rows={5}
          aria-label="Keys"
          placeholder="NAME=value"
          spellCheck={false}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
      </label>
      <p>
        One <code>NAME=value</code> per line. Quotes, <code>#</code> comments and <code>export</code> are all
        understood, and a quoted value may run across several lines.
        {!target &&
          " Scripts and commands work without a service address. Add one to let a document in your Library use these — it is then the only place they can be sent."}
      </p>
      <FormButtons action="Save" isBusy={isBusy} disabled={!canSave || !isNamed || !text.trim()} onCancel={onCancel}>
        <Button variant="ghost" disabled={!canSave || !isNamed} onClick={() => onImportFile(keys)}>
          <FileInput className="i" /> Import a .env file
        </Button>
      </FormButtons>
    </FormCard>
  )
}
