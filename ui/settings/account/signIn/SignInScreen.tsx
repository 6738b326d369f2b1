import "./signIn.css"
import { useAppStore } from "../../../state/store.ts"
import { SignInForm } from "./SignInForm.tsx"
import { TwoStepForm } from "./TwoStepForm.tsx"

/** Signing in with a password, through Google or a team's own service, and the code that may follow. */
export function SignInScreen() {
  const awaitsCode = useAppStore((state) => Boolean(state.auth.mfaToken))
  return <main className="sign-in">{awaitsCode ? <TwoStepForm /> : <SignInForm />}</main>
}
