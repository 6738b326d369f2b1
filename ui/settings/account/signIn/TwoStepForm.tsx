import { ArrowRight } from "lucide-react"
import { type SyntheticEvent, useState } from "react"
import { AppLogo } from "../../../kit/brand/AppLogo.tsx"
import { Button, Notice, Spinner } from "../../../kit/index.ts"
import { useAppStore } from "../../../state/store.ts"

export function TwoStepForm() {
  const { busy, error } = useAppStore((state) => state.auth)
  const { verifyMfa, cancelMfa } = useAppStore.getState()
  const [code, setCode] = useState("")
  const canVerify = !busy && code.trim() !== ""

  const verify = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (canVerify && (await verifyMfa(code.trim()))) setCode("")
  }

  return (
    <form className="sign-in-card" onSubmit={(event) => void verify(event)}>
      <header>
        <AppLogo size={48} />
        <h1>Two-step verification</h1>
        <p>Enter the 6-digit code from your authenticator app — or one of your recovery codes.</p>
      </header>
      <label className="field code">
        <input
          // biome-ignore lint/a11y/noAutofocus: it is the only thing to do here
          autoFocus
          aria-label="Code"
          placeholder="123 456"
          autoComplete="one-time-code"
          spellCheck={false}
          value={code}
          onChange={(event) => setCode(event.currentTarget.value)}
        />
      </label>
      {error && <Notice kind="bad">{error}</Notice>}
      <Button type="submit" disabled={!canVerify}>
        {busy ? (
          <Spinner />
        ) : (
          <>
            Verify <ArrowRight className="i" />
          </>
        )}
      </Button>
      <Button variant="subtle" onClick={cancelMfa}>
        Back to sign in
      </Button>
    </form>
  )
}
