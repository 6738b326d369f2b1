import { ShieldCheck, ShieldOff } from "lucide-react"
import { useEffect, useState } from "react"
import { listOf, recordOf, textOf } from "../../../common/json.ts"
import { getBridge } from "../../bridge.ts"
import { Button, Notice, Spinner, TitledBlock } from "../../kit/index.ts"
import { answered } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { type Enrollment, EnrollPanel } from "./EnrollPanel.tsx"
import { RecoveryCodes } from "./RecoveryCodes.tsx"
import { TurnOffPanel } from "./TurnOffPanel.tsx"

type Panel =
  | { readonly kind: "idle" | "disable" }
  | { readonly kind: "enroll"; readonly enrollment: Enrollment }
  | { readonly kind: "recovery"; readonly codes: readonly string[] }

/** They are shown once, but until they are saved: a window that becomes narrow draws this section anew. */
let unsaved: { readonly account: string | undefined; readonly codes: readonly string[] } | null = null

const accountId = () => useAppStore.getState().account?.id

interface TwoFactorSectionProps {
  mfaEnabled: boolean
  /** Called after it was switched on or off. */
  onChanged: () => void
}

/** The key is held only while its panel is open. */
export function TwoFactorSection({ mfaEnabled, onChanged }: TwoFactorSectionProps) {
  const [panel, setPanel] = useState<Panel>(() =>
    unsaved && unsaved.account === accountId() ? { kind: "recovery", codes: unsaved.codes } : { kind: "idle" },
  )
  const [codesLeft, setCodesLeft] = useState<number | null>(null)
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState("")

  useEffect(() => {
    let isCurrent = true
    setCodesLeft(null)
    if (!mfaEnabled) return
    void answered(getBridge()?.api?.("mfaStatus")).then((answer) => {
      const left = answer?.ok && recordOf(answer.data).recovery_codes_remaining
      if (isCurrent && typeof left === "number") setCodesLeft(left)
    })
    return () => {
      isCurrent = false
    }
  }, [mfaEnabled])

  /** Answers the server's data, or undefined after showing why there is none. */
  const ask = async (failure: string, method: string, ...args: readonly unknown[]) => {
    if (isBusy) return undefined
    setIsBusy(true)
    setError("")
    const answer = await answered(getBridge()?.api?.(method, ...args))
    setIsBusy(false)
    if (answer?.ok) return recordOf(answer.data)
    setError(answer?.error || failure)
    return undefined
  }
  const show = (next: Panel) => {
    setPanel(next)
    setError("")
  }

  const forgetCodes = () => {
    unsaved = null
    show({ kind: "idle" })
  }

  const enroll = async () => {
    const setup = await ask("Could not start setup.", "mfaSetup")
    if (setup) show({ kind: "enroll", enrollment: { secret: textOf(setup.secret), picture: textOf(setup.qr_svg) } })
  }
  const enable = async (code: string) => {
    const enabled = await ask("That code didn't match — try again.", "mfaEnable", code)
    if (!enabled) return
    unsaved = { account: accountId(), codes: listOf(enabled.recovery_codes).map(textOf) }
    show({ kind: "recovery", codes: unsaved.codes })
    onChanged()
  }
  const disable = async (code: string, password: string) => {
    const failure = "Could not turn off two-factor authentication."
    if (!(await ask(failure, "mfaDisable", code, password || undefined))) return
    show({ kind: "idle" })
    onChanged()
  }

  const left = codesLeft === null ? "" : ` ${codesLeft} recovery codes left.`
  return (
    <TitledBlock title="Security">
      <div className="stack">
        <div className="two-factor">
          <i className="tile-icon">
            {mfaEnabled ? <ShieldCheck className="i text-ok" /> : <ShieldOff className="i" />}
          </i>
          <div>
            <b>Two-factor authentication (authenticator app)</b>
            <p>
              {mfaEnabled
                ? `On — sign-in asks for a 6-digit code.${left}`
                : "Off — protect sign-in with a 6-digit code from any authenticator app."}
            </p>
          </div>
          {panel.kind === "idle" &&
            (mfaEnabled ? (
              <Button variant="ghost" onClick={() => show({ kind: "disable" })}>
                Turn off…
              </Button>
            ) : (
              <Button disabled={isBusy} onClick={() => void enroll()}>
                {isBusy && <Spinner />} Enable
              </Button>
            ))}
        </div>
        {panel.kind === "enroll" && (
          <EnrollPanel
            enrollment={panel.enrollment}
            isBusy={isBusy}
            onVerify={(code) => void enable(code)}
            onCancel={() => show({ kind: "idle" })}
          />
        )}
        {panel.kind === "recovery" && <RecoveryCodes codes={panel.codes} onDone={forgetCodes} />}
        {panel.kind === "disable" && (
          <TurnOffPanel
            isBusy={isBusy}
            onTurnOff={(code, password) => void disable(code, password)}
            onCancel={() => show({ kind: "idle" })}
          />
        )}
        {error && <Notice kind="bad">{error}</Notice>}
      </div>
    </TitledBlock>
  )
}
