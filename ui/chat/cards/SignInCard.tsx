import { useEffect, useState } from "react"
import { Button, Notice } from "../../kit/index.ts"
import { isSignInSaved } from "../../state/signInCard.ts"
import { useAppStore } from "../../state/store.ts"
import type { CardProps } from "./index.ts"

/** Takes a sign-in that the agent may use. What is typed goes to the host alone, and is forgotten here. */
export function SignInCard({ chatId, message, index, segment, enabled }: CardProps<"signin">) {
  const { service, why, username: asksName = true } = segment.request
  const [username, setUsername] = useState("")
  const [password, setPassword] = useState("")
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState("")
  const [replaces, setReplaces] = useState(false)
  useEffect(() => {
    if (enabled) void isSignInSaved(service).then(setReplaces)
  }, [enabled, service])
  if (segment.saved) return <p className="told gone">Saved. Pelmora will use it on {service}.</p>
  if (segment.skipped) return <p className="told gone">Not now.</p>
  if (!enabled) return <p className="told gone">Sign in to {service}</p>

  const submit = async (answer: { readonly username: string; readonly password: string } | null) => {
    setIsSaving(true)
    const saved = await useAppStore.getState().submitSignIn(chatId, message.id, index, answer)
    setIsSaving(false)
    if (!saved.ok) return setError(saved.error || "That could not be saved.")
    setUsername("")
    setPassword("")
  }
  return (
    <form
      className="card"
      onSubmit={(event) => {
        event.preventDefault()
        if (password && !isSaving) void submit({ username, password })
      }}
    >
      <h3>Sign in to {service}</h3>
      {why && <p>{why}</p>}
      {replaces && <Notice kind="warn">This will replace the existing ‘{service}’ sign-in.</Notice>}
      <div className="pair">
        {asksName && (
          <label className="field">
            <input
              placeholder="Username"
              aria-label="Username"
              autoComplete="off"
              value={username}
              onChange={(event) => setUsername(event.target.value)}
            />
          </label>
        )}
        <label className="field">
          <input
            type="password"
            placeholder="Password"
            aria-label="Password"
            autoComplete="off"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </label>
      </div>
      {error && <small className="error">{error}</small>}
      <footer>
        <i className="grow" />
        <Button variant="subtle" disabled={isSaving} onClick={() => void submit(null)}>
          Not now
        </Button>
        <Button type="submit" disabled={!password || isSaving}>
          Save and continue
        </Button>
      </footer>
    </form>
  )
}
