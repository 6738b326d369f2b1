import type { ReactNode } from "react"
import { EmptyState, FailedState, LoadingState } from "../../kit/index.ts"

interface MobileEmptyStateProps {
  icon: ReactNode
  title: string
  body?: string
  action?: ReactNode
}

export function MobileEmptyState({ body, ...rest }: MobileEmptyStateProps) {
  return (
    <div className="phone-state">
      <EmptyState {...rest}>{body}</EmptyState>
    </div>
  )
}

/** Takes the place of what a screen waits for. */
export function LoadingPane({ label }: { label?: string }) {
  return (
    <div className="phone-state">
      <LoadingState>{label}</LoadingState>
    </div>
  )
}

interface MobileFailedProps {
  title: string
  /** Why. */
  problem: string
  onRetry: () => void
}

export function MobileFailed({ title, problem, onRetry }: MobileFailedProps) {
  return (
    <div className="phone-state">
      <FailedState title={title} onRetry={onRetry}>
        {problem}
      </FailedState>
    </div>
  )
}
