import { CloudOff } from "lucide-react"
import { type ReactNode, useEffect, useState } from "react"
import { Button } from "./Button.tsx"
import { AppGlyph } from "./brand/AppGlyph.tsx"

interface EmptyStateProps {
  icon: ReactNode
  title: ReactNode
  /** One sentence. */
  children?: ReactNode
  /** At most one button. */
  action?: ReactNode
  /** What the user searches for is nowhere: who does not see it hears it. */
  isResult?: boolean
}

export function EmptyState({ icon, title, children, action, isResult }: EmptyStateProps) {
  return (
    <div className="state" role={isResult ? "status" : undefined}>
      <i className="tile-icon">{icon}</i>
      <h3>{title}</h3>
      {children && <p>{children}</p>}
      {action}
    </div>
  )
}

const QUIET_MS = 300

/** Shows nothing for a moment, because most waits end before one has read anything. */
export function LoadingState({ children }: { children?: ReactNode }) {
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), QUIET_MS)
    return () => clearTimeout(timer)
  }, [])
  return (
    <div className="state" role="status">
      {isLong && <AppGlyph size={26} className="pmr-glyph-glow" pulse />}
      {isLong && <p>{children ?? <span className="unseen">Loading</span>}</p>}
    </div>
  )
}

interface FailedStateProps {
  icon?: ReactNode
  /** What failed. */
  title: ReactNode
  /** Why. */
  children?: ReactNode
  onRetry?: () => void
  retryLabel?: string
}

export function FailedState({ icon, title, children, onRetry, retryLabel = "Try again" }: FailedStateProps) {
  return (
    <div className="state failed" role="alert">
      <i className="tile-icon">{icon ?? <CloudOff className="i" />}</i>
      <h3>{title}</h3>
      {children && <p>{children}</p>}
      {onRetry && (
        <Button variant="ghost" onClick={onRetry}>
          {retryLabel}
        </Button>
      )}
    </div>
  )
}

/** Takes the place of a button's icon while its work runs. */
export function Spinner() {
  return <i className="spinner" aria-hidden="true" />
}
