import { ArrowRight } from "lucide-react"
import { type ReactNode, type SyntheticEvent, useEffect, useRef, useState } from "react"
import type { AccountPage } from "../../../../common/bridge/account.ts"
import { getBridge } from "../../../bridge.ts"
import { AppLogo } from "../../../kit/brand/AppLogo.tsx"
import { Button, CheckBox, cx, Notice, Spinner } from "../../../kit/index.ts"
import { useAppStore } from "../../../state/store.ts"
import { useHasKeyStore } from "../../keyStore.tsx"
import { GoogleLogo } from "./GoogleLogo.tsx"

type Mode = "login" | "signup" | "sso"

const words: Readonly<Record<Mode, { readonly title: string; readonly submit: string }>> = {
  login: { title: "Welcome back", submit: "Sign in" },
  signup: { title: "Create your account", submit: "Create account" },
  sso: { title: "Single sign-on", submit: "Continue with SSO" },
}

const MIN_PASSWORD_CHARS = 8

export function SignInForm() {
  const { busy, error } = useAppStore((state) => state.auth)
  const offers = useAppStore((state) => state.serverOffers)
  const { signIn, signInWithGoogle, signInWithSso, refreshServerOffers } = useAppStore.getState()
  useEffect(() => void refreshServerOffers(), [refreshServerOffers])
  const hasKeyStore = useHasKeyStore()
  const emailField = useRef<HTMLInputElement>(null)
  // Who comes from the welcome has no account yet.
  const [mode, setMode] = useState<Mode>(() => (useAppStore.getState().introStage === "signin" ? "signup" : "login"))
  const [email, setEmail] = useState("")
  const [password, setPassword] = useState("")
  const [staysSignedIn, setStaysSignedIn] = useState(() => useAppStore.getState().settings.keepSignedIn)
  const [message, setMessage] = useState("")

  const isFilled = email !== "" && (mode === "sso" || password !== "")
  const problem = message || error
  const change = (next: Mode) => {
    setMode(next)
    setMessage("")
    emailField.current?.focus()
  }

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (busy || !isFilled) return
    const isTooShort = mode === "signup" && password.length < MIN_PASSWORD_CHARS
    setMessage(isTooShort ? `Password must be at least ${MIN_PASSWORD_CHARS} characters.` : "")
    if (isTooShort) return useAppStore.setState(({ auth }) => ({ auth: { ...auth, error: null } }))
    if (mode === "sso") void signInWithSso(email.trim(), staysSignedIn)
    else void signIn(email.trim(), password, mode === "signup" ? "signup" : "signin", staysSignedIn)
  }

  return (
    <form className="sign-in-card" onSubmit={submit} noValidate>
      <header>
        <AppLogo size={48} />
        <h1>{words[mode].title}</h1>
        {mode === "sso" && <p>Sign in with your organization's identity provider.</p>}
      </header>

      {mode !== "sso" && offers.google && (
        <>
          <Button className="google" disabled={busy} onClick={() => void signInWithGoogle(staysSignedIn)}>
            {busy ? (
              <Spinner />
            ) : (
              <>
                <GoogleLogo /> Continue with Google
              </>
            )}
          </Button>
          <p className="or">or</p>
        </>
      )}

      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: signing in begins here
          autoFocus
          ref={emailField}
          type="email"
          aria-label="Email"
          autoComplete="username"
          placeholder={mode === "sso" ? "you@company.com" : "you@example.com"}
          value={email}
          onChange={(event) => setEmail(event.currentTarget.value)}
        />
      </label>
      {mode !== "sso" && (
        <label className="field">
          <input
            type="password"
            aria-label="Password"
            autoComplete={mode === "signup" ? "new-password" : "current-password"}
            placeholder={mode === "signup" ? `Password (at least ${MIN_PASSWORD_CHARS} characters)` : "Password"}
            value={password}
            onChange={(event) => {
              setPassword(event.currentTarget.value)
              setMessage("")
            }}
          />
        </label>
      )}
      <CheckBox checked={staysSignedIn} onChange={setStaysSignedIn} label="Keep me signed in" />
      {staysSignedIn && !hasKeyStore && (
        <Notice kind="warn">
          This machine has no OS key store available, so you stay signed in only until Pelmora closes.
        </Notice>
      )}
      {problem && <Notice kind="bad">{problem}</Notice>}
      <Button type="submit" disabled={busy || !isFilled}>
        {busy ? (
          <Spinner />
        ) : (
          <>
            {words[mode].submit} <ArrowRight className="i" />
          </>
        )}
      </Button>

      <nav>
        {mode === "sso" && <TextButton onClick={() => change("login")}>Back to sign in</TextButton>}
        {mode === "login" && (
          <span>
            Don't have an account? <TextButton onClick={() => change("signup")}>Sign up</TextButton>
          </span>
        )}
        {mode === "signup" && (
          <span>
            Already have one? <TextButton onClick={() => change("login")}>Sign in</TextButton>
          </span>
        )}
        <PageLink page="passwordReset">Forgot password?</PageLink>
        {mode !== "sso" && offers.sso && (
          <TextButton onClick={() => change("sso")}>Use single sign-on (SSO)</TextButton>
        )}
      </nav>

      <footer className={cx({ short: mode !== "signup" })}>
        {mode === "signup" ? (
          <>
            By creating an account you confirm you are 18 or older and agree to the{" "}
            <PageLink page="terms">Terms of Service</PageLink> and <PageLink page="privacy">Privacy Policy</PageLink>.
          </>
        ) : (
          <>
            <PageLink page="terms">Terms</PageLink>
            <PageLink page="privacy">Privacy</PageLink>
          </>
        )}
      </footer>
    </form>
  )
}

function TextButton({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" className="text-button" onClick={onClick}>
      {children}
    </button>
  )
}

/** Opens a page of the server in the system's browser. */
function PageLink({ page, children }: { page: AccountPage; children: ReactNode }) {
  return <TextButton onClick={() => void getBridge()?.openAccountPage?.(page)}>{children}</TextButton>
}
