import { useState } from "react"
import { comparedLabel } from "../../../common/comparedLabel.ts"
import type { SavedSignInListing, SignInInput } from "../../../common/records/credentials.ts"
import { FormButtons, FormCard } from "../../kit/FormCard.tsx"
import { CheckBox, Notice } from "../../kit/index.ts"

interface SignInFormProps {
  /** Null for a new one. */
  signIn: SavedSignInListing | null
  /** Of those that a new one may replace. */
  labels?: readonly string[] | undefined
  isBusy: boolean
  /** Without a key store no password can be saved, and the listing carries no usernames. */
  hasKeyStore: boolean
  onSave: (input: SignInInput) => void
  onCancel: () => void
}

export function SignInForm({ signIn, labels = [], isBusy, hasKeyStore, onSave, onCancel }: SignInFormProps) {
  const [newLabel, setNewLabel] = useState("")
  const [username, setUsername] = useState(signIn?.username ?? "")
  const [password, setPassword] = useState("")
  const [isAnywhere, setIsAnywhere] = useState(signIn !== null && !signIn.scope)
  const label = signIn?.label ?? newLabel.trim()
  const replaces = labels.some((saved) => comparedLabel(saved) === comparedLabel(label))
  const isFilled = signIn !== null || (label !== "" && password !== "")

  const save = () => {
    if (!isFilled) return
    // It starts limited to windows that name what it is for.
    if (!signIn) return onSave({ label: newLabel, username, value: password, scope: newLabel })
    onSave({
      name: signIn.name,
      scope: isAnywhere ? "" : signIn.scope || label,
      // An empty field of a name that nobody could read must not remove it.
      ...(hasKeyStore || username ? { username } : {}),
      ...(password ? { value: password } : {}),
    })
  }

  return (
    <FormCard onSubmit={save}>
      {!signIn && (
        <label className="field">
          <input
            // biome-ignore lint/a11y/noAutofocus: the button that opened the form is gone
            autoFocus
            aria-label="What it's for"
            placeholder="What it's for, e.g. LinkedIn"
            value={newLabel}
            onChange={(event) => setNewLabel(event.currentTarget.value)}
          />
        </label>
      )}
      {replaces && <Notice kind="warn">This will replace the existing ‘{label}’ sign-in.</Notice>}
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
            aria-label={signIn ? "New password" : "Password"}
            placeholder={signIn ? "New password (leave blank to keep)" : "Password"}
            autoComplete="new-password"
            value={password}
            onChange={(event) => setPassword(event.currentTarget.value)}
          />
        </label>
      </div>
      {signIn ? (
        <CheckBox
          checked={isAnywhere}
          onChange={setIsAnywhere}
          label={`Let it be used anywhere, not just on ${label}`}
        />
      ) : (
        <p>
          {label && `Only used on ${label}. `}
          The assistant types it for you and never sees it.
        </p>
      )}
      <FormButtons
        action="Save"
        isBusy={isBusy}
        disabled={isBusy || !isFilled || (!signIn && !hasKeyStore)}
        onCancel={onCancel}
      />
    </FormCard>
  )
}
