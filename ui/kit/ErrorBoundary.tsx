import { Component, type ReactNode } from "react"
import { captureCrash } from "./reports.ts"

interface ErrorBoundaryProps {
  children: ReactNode
  /** What takes the place of the children when they could not be drawn. */
  instead: (error: unknown) => ReactNode
}

interface State {
  readonly failure: { readonly error: unknown } | null
}

export class ErrorBoundary extends Component<ErrorBoundaryProps, State> {
  override state: State = { failure: null }

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown): void {
    void captureCrash(error)
  }

  override render(): ReactNode {
    const { failure } = this.state
    return failure ? this.props.instead(failure.error) : this.props.children
  }
}
