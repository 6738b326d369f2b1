import "./account.css"
import { useEffect, useState } from "react"
import { detectedTimeZone } from "../../account/timeZones.ts"
import { getBridge, hasAppBridge } from "../../bridge.ts"
import { Button, LoadingState, Notice, TitledBlock } from "../../kit/index.ts"
import { views } from "../../shell/views.ts"
import { useAppStore } from "../../state/store.ts"
import { DeleteAccountForm } from "./DeleteAccountForm.tsx"
import { TimeZonePicker } from "./TimeZonePicker.tsx"
import { TwoFactorSection } from "./TwoFactorSection.tsx"

export function AccountSettings() {
  const account = useAppStore((state) => state.account)
  const timeZone = useAppStore((state) => state.settings.automationTimezone)
  const isAlwaysOn = useAppStore((state) => state.serverOffers.alwaysOn)
  const { refreshAccount, patchSettings, beginIntro } = useAppStore.getState()
  useEffect(() => void refreshAccount(), [refreshAccount])

  if (!account) {
    return hasAppBridge() ? <LoadingState /> : <p className="faint">Account is available in the desktop app.</p>
  }
  return (
    <>
      <header className="account-head">
        <i>{(account.email[0] ?? "·").toUpperCase()}</i>
        <h2 className="cut" title={account.email}>
          {account.email}
        </h2>
      </header>
      {!account.emailVerified && <UnverifiedEmail email={account.email} />}
      {account.features.mfa && (
        <TwoFactorSection mfaEnabled={account.mfaEnabled} onChanged={() => void refreshAccount()} />
      )}
      <TitledBlock
        title="Automations"
        desc={`Scheduled cloud automations fire at their set time in this zone${isAlwaysOn ? "" : ", while Pelmora is open"}. New schedules use it by default.`}
      >
        <div className="stack">
          <h3 className="field-name">Time zone</h3>
          <TimeZonePicker
            value={timeZone}
            detected={detectedTimeZone()}
            onChange={(next) => patchSettings({ automationTimezone: next })}
          />
        </div>
      </TitledBlock>
      {/* In a build without the welcome, the sign-in stands in its place. */}
      {views.WelcomeScreen !== views.SignInScreen && (
        <TitledBlock
          title="Welcome tour"
          desc="Replay the guided welcome — re-pick your color, change what the assistant calls you, see the tour and demo again. Your chats and documents are untouched."
        >
          <Button variant="ghost" onClick={beginIntro}>
            Run it again
          </Button>
        </TitledBlock>
      )}
      <LeavingSection />
    </>
  )
}

function UnverifiedEmail({ email }: { email: string }) {
  const resend = () => void getBridge()?.api?.("resendVerification", email)
  return (
    <div className="account-notice">
      <Notice
        kind="warn"
        action={
          <Button variant="ghost" size="sm" onClick={resend}>
            Resend
          </Button>
        }
      >
        Verify your email to use AI features.
      </Notice>
    </div>
  )
}

function LeavingSection() {
  const hasBilling = useAppStore((state) => state.serverOffers.billing)
  const [isDeleting, setIsDeleting] = useState(false)
  return (
    <TitledBlock title={<span className="text-bad">Account</span>}>
      <div className="stack">
        <ul className="entries leaving">
          <li className="entry">
            <span>Sign out of this device</span>
            <Button variant="ghost" onClick={() => void useAppStore.getState().signOut()}>
              Sign out
            </Button>
          </li>
          <li className="entry">
            <span>
              {hasBilling
                ? "Permanently delete your account, subscription, and usage records"
                : "Permanently delete your account and what the server keeps of it"}
            </span>
            <Button variant="danger" aria-expanded={isDeleting} onClick={() => setIsDeleting(!isDeleting)}>
              Delete account…
            </Button>
          </li>
        </ul>
        {isDeleting && <DeleteAccountForm />}
      </div>
    </TitledBlock>
  )
}
