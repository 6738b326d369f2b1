import { Check, Copy } from "lucide-react"
import { useEffect, useState } from "react"
import { Button } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"

const COPIED_MARK_MS = 1_500

export function RecoveryCodes({ codes, onDone }: { codes: readonly string[]; onDone: () => void }) {
  const [isCopied, setIsCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(setIsCopied, COPIED_MARK_MS, false)
    return () => clearTimeout(timer)
  }, [isCopied])

  const copy = async () => {
    await quietly(navigator.clipboard?.writeText(codes.join("\n")))
    setIsCopied(true)
  }

  return (
    <div className="form">
      <h3>Save your recovery codes now — they will not be shown again.</h3>
      <p>Each signs you in once if you lose the authenticator. Keep them somewhere safe (a password manager).</p>
      <ul className="codes">
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
      <div className="buttons">
        <Button variant="ghost" onClick={() => void copy()}>
          {isCopied ? <Check className="i" /> : <Copy className="i" />} {isCopied ? "Copied" : "Copy all"}
        </Button>
        <Button onClick={onDone}>I saved them</Button>
      </div>
    </div>
  )
}
