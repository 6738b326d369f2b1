import { useState } from "react"
import type { SignInInput } from "../../../common/records/credentials.ts"
import { Button, Spinner } from "../../shell/kit/index.ts"
import { FormCard } from "../FormCard.tsx"

interface NewSignInFormProps {
  isBusy: boolean
  canSave: boolean
  onSave: (input: SignInInput) => void
  onCancel: () => void
}

export function NewSignInForm({ isBusy, canSave, onSave, onCancel }: NewSignInFormProps) {
  const [label, setLabel] = useState("")
  const [username, setUsername] = useState("")
  const [password, setPassword] = useState("")
  const isFilled = label.trim() !== "" && password !== ""

  const save = () => {
    // It starts limited to windows that name what it is for.
    if (isFilled) onSave({ label, username, value: password, scope: label })
  }

  return (
    <FormCard onSubmit={save}>
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: the button that opened the form is gone
          autoFocus
          aria-label="What it's for"
          placeholder="What it's for, e.g. LinkedIn"
          value={label}
          onChange={(event) => setLabel(event.currentTarget.value)}
        />
      </label>
      <div className="pair">
        <label className="field">
          <input
            aria-label="Email or username"
            placeholder="Email or username"
            autoComplete="off"
            value={username}
            onChange={(event) => setUsername(event.currentTarget.value)}
          />
        </label>
        <label className="field">
          <input
            type="password"
            aria-label="Password"
            placeholder="Password"
            autoComplete="new-password"
            value={password}
            onChange={(event) => setPassword(event.currentTarget.value)}
          />
        </label>
      </div>
      <p>
        {label.trim() && `Only used on ${label.trim()}. `}
        The assistant types it for you and never sees it.
      </p>
      <div className="buttons">
        <Button type="submit" disabled={!isFilled || isBusy || !canSave}>
          {isBusy && <Spinner />} Save
        </Button>
        <Button variant="subtle" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </FormCard>
  )
}
