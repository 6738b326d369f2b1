import { Component, type ReactNode } from "react"
import { Button } from "../kit/index.ts"
import { captureCrash } from "../reports.ts"

interface State {
  readonly failure: { readonly error: unknown } | null
}

/** Takes the place of the whole interface when it could not be drawn. */
export class RootErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failure: null }

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown): void {
    void captureCrash(error)
  }

  override render(): ReactNode {
    if (!this.state.failure) return this.props.children
    return (
      <main className="crash" role="alert">
        <h1>Something went wrong</h1>
        <p>Pelmora hit an unexpected error while rendering. Your chats and settings are safe.</p>
        <pre>{String(this.state.failure.error)}</pre>
        <Button onClick={() => location.reload()}>Reload</Button>
      </main>
    )
  }
}
