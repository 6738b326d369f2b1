import { Check, X } from "lucide-react"
import { useState } from "react"
import { getBridge } from "../../bridge.ts"
import { Button, Notice, Spinner } from "../../kit/index.ts"
import type { CliSetupState, SetupStep } from "../../state/cliSetup.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { FixDialog } from "./FixDialog.tsx"

const SHOWN_LOG_CHARS = 3000

/** What a tool's set-up does just now, as a few plain lines, and what it needs of the user. */
export function SetupProgressPanel({ tool, setup }: { tool: string; setup: CliSetupState }) {
  const { phase, steps, authUrl, authCodeRequired, error, lastLog } = setup
  const { cancelCli, openSetupUrl } = useAppStore.getState()
  const isRunning = phase === "connecting"
  return (
    <div className="stack setup-progress">
      {steps.map((step) => (
        <SetupStepRow key={step.id} step={step} />
      ))}
      {isRunning && steps.length === 0 && <SetupStepRow step={{ id: "", state: "running", label: "Starting…" }} />}
      {authUrl && phase !== "done" && (
        <div className="form">
          <h3>Finish signing in in your browser</h3>
          <p>A sign-in page should have opened automatically. If it didn’t, use the button below.</p>
          <div className="buttons">
            <Button variant="ghost" size="sm" onClick={() => openSetupUrl(authUrl)}>
              Open sign-in page
            </Button>
          </div>
        </div>
      )}
      {authCodeRequired && phase !== "done" && <CodeForm tool={tool} />}
      {phase === "error" && error && <SetupFailure tool={tool} setup={setup} error={error} />}
      {isRunning && (
        <Button variant="subtle" size="sm" onClick={() => cancelCli(tool)}>
          Cancel
        </Button>
      )}
      {lastLog && (
        <details className="setup-log">
          <summary>Details</summary>
          <pre>{lastLog.slice(-SHOWN_LOG_CHARS)}</pre>
        </details>
      )}
    </div>
  )
}

function SetupStepRow({ step: { state, label } }: { step: SetupStep }) {
  return (
    <p className={state === "error" ? "icon-line error" : "icon-line"} role="status">
      {state === "running" ? (
        <Spinner />
      ) : state === "done" ? (
        <Check className="i i14 text-ok" />
      ) : state === "error" ? (
        <X className="i i14" />
      ) : (
        <i className="dot" />
      )}
      {label}
    </p>
  )
}

/** It stays until the run ends, because the first code may have been the wrong one. */
function CodeForm({ tool }: { tool: string }) {
  const [code, setCode] = useState("")
  return (
    <form
      className="form"
      onSubmit={(event) => {
        event.preventDefault()
        if (!code.trim()) return
        void quietly(getBridge()?.setup?.input?.(tool, code.trim()))
        setCode("")
      }}
    >
      <h3>Enter the code from your browser</h3>
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: it appears when the browser has given the code
          autoFocus
          aria-label="Verification code"
          placeholder="Verification code"
          value={code}
          onChange={(event) => setCode(event.currentTarget.value)}
        />
      </label>
      <div className="buttons">
        <Button type="submit" size="sm" disabled={!code.trim()}>
          Submit
        </Button>
      </div>
    </form>
  )
}

function SetupFailure({ tool, setup, error }: { tool: string; setup: CliSetupState; error: string }) {
  const { fixSteps, diagnosing } = setup
  const { connectCli, diagnoseSetup } = useAppStore.getState()
  /** Steps that the user has seen do not open by themselves again. */
  const [closed, setClosed] = useState<string | null>(null)
  return (
    <Notice kind="bad">
      {error}
      <div className="buttons">
        <Button variant="ghost" size="sm" onClick={() => connectCli(tool)}>
          Retry
        </Button>
        {diagnosing ? (
          <span className="icon-line">
            <Spinner /> Finding a fix for you…
          </span>
        ) : fixSteps ? (
          <Button variant="subtle" size="sm" onClick={() => setClosed(null)}>
            Show me how to fix it
          </Button>
        ) : (
          <Button variant="subtle" size="sm" onClick={() => void diagnoseSetup(tool)}>
            Get help fixing this
          </Button>
        )}
      </div>
      <FixDialog
        steps={fixSteps !== closed ? fixSteps : null}
        onRetry={() => connectCli(tool)}
        onClose={() => setClosed(fixSteps)}
      />
    </Notice>
  )
}
