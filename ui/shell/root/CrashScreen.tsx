import { Button } from "../../kit/index.ts"

/** Takes the place of the whole interface when it could not be drawn. */
export function CrashScreen({ error }: { error: unknown }) {
  return (
    <main className="crash" role="alert">
      <h1>Something went wrong</h1>
      <p>Pelmora hit an unexpected error while rendering. Your chats and settings are safe.</p>
      <pre>{String(error)}</pre>
      <Button onClick={() => location.reload()}>Reload</Button>
    </main>
  )
}
