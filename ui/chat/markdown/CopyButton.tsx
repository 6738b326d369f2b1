import { Check, Copy } from "lucide-react"
import { useEffect, useState } from "react"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

const SHOWN_MS = 1500

interface CopyButtonProps {
  /** Called on a press, because the text may be costly to put together. */
  text: () => string
  className?: string
}

export function CopyButton({ text, className }: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setIsCopied(false), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  const copy = () =>
    navigator.clipboard.writeText(text()).then(
      () => setIsCopied(true),
      () => useAppStore.getState().pushToast({ kind: "warn", text: "That could not be copied." }),
    )
  return (
    <IconButton title={isCopied ? "Copied" : "Copy"} className={className} onClick={() => void copy()}>
      {isCopied ? <Check className="i i14" /> : <Copy className="i i14" />}
    </IconButton>
  )
}
