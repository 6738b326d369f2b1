import "./firstRun.css"
import "../../settings/settings.css"
import { X } from "lucide-react"
import { Button, IconButton, Modal, useEscape } from "../../kit/index.ts"
import { CLI_ENGINES, enabledCliEngines } from "../../models/engines.ts"
import { CliEngineSetupCard } from "../../settings/assistants/CliEngineSetupCard.tsx"
import { useAppStore } from "../../state/store.ts"
import { dueGreeting } from "./dueGreeting.ts"

/** Offers to run chats on the command-line tools that the user pays for anyway. */
export function ConnectAssistantPrompt() {
  const isOpen = useAppStore((state) => dueGreeting(state) === "connect")
  const cliSetup = useAppStore((state) => state.cliSetup)
  const { dismissFirstRunConnect, openConnectSettings } = useAppStore.getState()
  const openSetup = () => {
    openConnectSettings()
    dismissFirstRunConnect()
  }
  useEscape(isOpen, dismissFirstRunConnect)
  return (
    <Modal open={isOpen} onClose={dismissFirstRunConnect} label="Connect an AI assistant" unbidden>
      <section className="dialog first-run">
        <header>
          <h2>Connect an AI assistant</h2>
          <IconButton title="Maybe later" onClick={dismissFirstRunConnect}>
            <X className="i" />
          </IconButton>
        </header>
        <p>
          Run chats on your own {CLI_ENGINES.codex.name} or {CLI_ENGINES.grok.name} subscription. One click installs the
          tool and signs you in - no terminal, no setup.
        </p>
        <div className="settings-page">
          <ul className="entries">
            {enabledCliEngines
              .filter((id) => cliSetup[id]?.supported)
              .map((id) => (
                <CliEngineSetupCard key={id} engine={id} />
              ))}
          </ul>
        </div>
        <footer>
          <Button variant="subtle" onClick={dismissFirstRunConnect}>
            Maybe later
          </Button>
          <Button variant="ghost" onClick={openSetup}>
            Open full setup
          </Button>
        </footer>
      </section>
    </Modal>
  )
}
