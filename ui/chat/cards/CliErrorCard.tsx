import { useState } from "react"
import { getBridge } from "../../bridge.ts"
import { Button, Spinner } from "../../kit/index.ts"
import { CLI_ENGINES } from "../../models/engines.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import type { CardProps } from "./index.ts"

const problems = { auth: "needs to reconnect", version: "is out of date", info: "couldn’t finish" }

/** A command-line agent could not answer; says why, and how it can. */
export function CliErrorCard({ chatId, message, segment, enabled }: CardProps<"cli_error">) {
  const { engine, mode, resolved } = segment
  const { openConnectSettings, recoverCli, retryCliTurn } = useAppStore.getState()
  const isMissing = useAppStore(({ cliSetup }) => cliSetup[engine]?.loaded === true && !cliSetup[engine].installed)
  const isConnecting = useAppStore((state) => state.cliSetup[engine]?.phase === "connecting")
  if (resolved) return <p className="told gone">Reconnected — retrying your message…</p>
  const repair = () => (mode === "info" ? retryCliTurn : recoverCli)(chatId, message.id)
  return (
    <div className={enabled ? "card" : "told"}>
      <h3>
        {CLI_ENGINES[engine]?.name ?? engine} {problems[mode]}
      </h3>
      <p>{segment.message}</p>
      {isConnecting ? (
        <SetupProgress engine={engine} />
      ) : (
        enabled && (
          <footer>
            <i className="grow" />
            <Button {...(isMissing && { variant: "ghost" })} onClick={repair}>
              {{ auth: "Reconnect", version: "Update now", info: "Retry" }[mode]}
            </Button>
            {isMissing && <Button onClick={() => openConnectSettings(engine)}>Set up</Button>}
          </footer>
        )
      )}
    </div>
  )
}

function SetupProgress({ engine }: { engine: string }) {
  const setup = useAppStore((state) => state.cliSetup[engine])
  const [code, setCode] = useState("")
  if (!setup) return null
  const { steps, authUrl, authCodeRequired } = setup
  const step = steps.findLast(({ state }) => state === "running") ?? steps.at(-1)
  return (
    <>
      <p className="running-step">
        <Spinner /> {step?.label ?? "Connecting…"}
      </p>
      {authCodeRequired && (
        <form
          className="image-choice"
          onSubmit={(event) => {
            event.preventDefault()
            void quietly(getBridge()?.setup?.input?.(engine, code.trim()))
            setCode("")
          }}
        >
          <p>Paste the code from your browser to finish:</p>
          <label className="field small">
            <input
              placeholder="Verification code"
              aria-label="Verification code"
              value={code}
              onChange={(event) => setCode(event.target.value)}
            />
          </label>
          <Button type="submit" size="sm" disabled={!code.trim()}>
            Submit
          </Button>
        </form>
      )}
      {authUrl && (
        <footer>
          <i className="grow" />
          <Button variant="ghost" onClick={() => useAppStore.getState().openSetupUrl(authUrl)}>
            Open sign-in page
          </Button>
        </footer>
      )}
    </>
  )
}
