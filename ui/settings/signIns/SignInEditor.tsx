import { useState } from "react"
import type { SavedSignInListing, SignInInput } from "../../../common/records/credentials.ts"
import { Button, CheckBox, Spinner } from "../../shell/kit/index.ts"
import { FormCard } from "../FormCard.tsx"

interface SignInEditorProps {
  signIn: SavedSignInListing
  isBusy: boolean
  /** Without a key store the listing carries no usernames, and an empty field must not remove one. */
  knowsUsername: boolean
  onSave: (input: SignInInput) => void
  onCancel: () => void
}

export function SignInEditor({ signIn, isBusy, knowsUsername, onSave, onCancel }: SignInEditorProps) {
  const { name, label, scope } = signIn
  const [username, setUsername] = useState(signIn.username)
  const [password, setPassword] = useState("")
  const [isAnywhere, setIsAnywhere] = useState(!scope)

  const save = () => {
    onSave({
      name,
      scope: isAnywhere ? "" : scope || label,
      ...(knowsUsername || username ? { username } : {}),
      ...(password ? { value: password } : {}),
    })
  }

  return (
    <FormCard onSubmit={save}>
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
            aria-label="New password"
            placeholder="New password (leave blank to keep)"
            autoComplete="new-password"
            value={password}
            onChange={(event) => setPassword(event.currentTarget.value)}
          />
        </label>
      </div>
      <CheckBox checked={isAnywhere} onChange={setIsAnywhere} label={`Let it be used anywhere, not just on ${label}`} />
      <div className="buttons">
        <Button type="submit" disabled={isBusy}>
          {isBusy && <Spinner />} Save
        </Button>
        <Button variant="subtle" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </FormCard>
  )
}
