import { useState } from "react"
import { getBridge } from "../../bridge.ts"
import { FormCard } from "../../kit/FormCard.tsx"
import { Button, Notice, Spinner } from "../../kit/index.ts"
import { answered } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

export function DeleteAccountForm() {
  const [password, setPassword] = useState("")
  const [isRunning, setIsRunning] = useState(false)
  const [error, setError] = useState("")

  const deleteAccount = async () => {
    if (!password || isRunning) return
    setIsRunning(true)
    setError("")
    const answer = await answered(getBridge()?.api?.("deleteAccount", password))
    if (answer?.ok) await useAppStore.getState().signOut()
    else {
      setError(answer?.error || "Could not delete the account.")
      setIsRunning(false)
    }
  }

  return (
    <FormCard onSubmit={() => void deleteAccount()}>
      <p>
        This permanently deletes your account and cannot be undone. Your local chats and files stay on this computer.
        Enter your password to confirm.
      </p>
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: the form opens where the user has just pressed
          autoFocus
          type="password"
          aria-label="Account password"
          placeholder="Account password"
          autoComplete="current-password"
          value={password}
          onChange={(event) => setPassword(event.currentTarget.value)}
        />
      </label>
      {error && <Notice kind="bad">{error}</Notice>}
      <div className="buttons">
        <Button type="submit" variant="danger" disabled={!password || isRunning}>
          {isRunning && <Spinner />} Delete forever
        </Button>
      </div>
    </FormCard>
  )
}
