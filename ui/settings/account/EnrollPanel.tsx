import { useState } from "react"
import { FormButtons, FormCard } from "../../kit/FormCard.tsx"
import { CodeField } from "./CodeField.tsx"

export interface Enrollment {
  readonly secret: string
  /** The QR code as SVG text, or "". */
  readonly picture: string
}

interface EnrollPanelProps {
  enrollment: Enrollment
  isBusy: boolean
  onVerify: (code: string) => void
  onCancel: () => void
}

export function EnrollPanel({ enrollment: { secret, picture }, isBusy, onVerify, onCancel }: EnrollPanelProps) {
  const [code, setCode] = useState("")
  const verify = () => {
    if (code.trim()) onVerify(code.trim())
  }
  return (
    <FormCard className="enroll" onSubmit={verify}>
      <p>
        Scan the QR code with your authenticator app (Google Authenticator, 1Password, Authy…), or enter the key
        manually. Then type the 6-digit code it shows.
      </p>
      <div>
        {picture && (
          <img src={`data:image/svg+xml,${encodeURIComponent(picture)}`} alt="Two-factor enrollment QR code" />
        )}
        <div className="stack">
          <h3 className="field-name">Manual entry key</h3>
          <code className="key">{secret}</code>
          <CodeField value={code} placeholder="123 456" onChange={setCode} />
          <FormButtons action="Verify & enable" isBusy={isBusy} disabled={isBusy || !code.trim()} onCancel={onCancel} />
        </div>
      </div>
    </FormCard>
  )
}
