import { RefreshCw } from "lucide-react"
import { hasAppBridge } from "../../bridge.ts"
import { Button, TitledBlock } from "../../kit/index.ts"
import { enabledCliEngines } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"
import { CliEngineSetupCard } from "./CliEngineSetupCard.tsx"

/** The command-line engines, each installed and signed in to with one button. */
export function CodingAssistantsSetup() {
  const isHere = hasAppBridge()
  return (
    <TitledBlock
      title="Assistants"
      desc="Run chats on your own Claude, ChatGPT, or Grok subscription. Pelmora installs the tool and signs you in — no terminal, no environment variables."
    >
      <div className="stack">
        {!isHere && <p className="faint">Installing and signing in is available in the desktop app.</p>}
        <ul className="entries">
          {enabledCliEngines.map((engine) => (
            <CliEngineSetupCard key={engine} engine={engine} />
          ))}
        </ul>
        <Button variant="subtle" disabled={!isHere} onClick={() => void useAppStore.getState().refreshCliSetup()}>
          <RefreshCw className="i" /> Re-check
        </Button>
      </div>
    </TitledBlock>
  )
}
