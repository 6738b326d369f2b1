import { useState } from "react"
import { FormButtons, FormCard } from "../../kit/FormCard.tsx"
import { CodeField } from "./CodeField.tsx"

interface TurnOffPanelProps {
  isBusy: boolean
  onTurnOff: (code: string, password: string) => void
  onCancel: () => void
}

export function TurnOffPanel({ isBusy, onTurnOff, onCancel }: TurnOffPanelProps) {
  const [password, setPassword] = useState("")
  const [code, setCode] = useState("")
  const turnOff = () => {
    if (code.trim()) onTurnOff(code.trim(), password)
  }
  return (
    <FormCard onSubmit={turnOff}>
      <p>Confirm with your password and a current authenticator (or recovery) code.</p>
      <div className="pair">
        <label className="field">
          <input
            // biome-ignore lint/a11y/noAutofocus: the button that opened the panel is gone
            autoFocus
            type="password"
            aria-label="Password"
            placeholder="Password"
            autoComplete="current-password"
            value={password}
            onChange={(event) => setPassword(event.currentTarget.value)}
          />
        </label>
        <CodeField value={code} placeholder="Code" onChange={setCode} />
      </div>
      <FormButtons action="Turn off" danger isBusy={isBusy} disabled={isBusy || !code.trim()} onCancel={onCancel} />
    </FormCard>
  )
}
