import { Check } from "lucide-react"
import { useEffect, useRef } from "react"
import type { CliEngineId } from "../../../common/records/chat.ts"
import { hasAppBridge } from "../../bridge.ts"
import { EngineIcon } from "../../kit/icons/EngineIcon.tsx"
import { Button, Notice } from "../../kit/index.ts"
import { CLI_ENGINES } from "../../models/engines.ts"
import { emptyCliSetup } from "../../state/cliSetup.ts"
import { useAppStore } from "../../state/store.ts"
import { Entry } from "../Entry.tsx"
import { engineCard, isReady } from "./engineCard.ts"
import { SetupProgressPanel } from "./SetupProgressPanel.tsx"
import { StatusChip } from "./StatusChip.tsx"

const GROK_HELP_PAGE = "https://docs.x.ai"

/** One command-line engine: how far it is, and the button that takes it on. */
export function CliEngineSetupCard({ engine }: { engine: CliEngineId }) {
  const setup = useAppStore((state) => state.cliSetup[engine]) ?? emptyCliSetup
  const isWanted = useAppStore((state) => state.ui.connectFocusEngine === engine)
  const place = useRef<HTMLSpanElement>(null)
  const { connectCli, loginCli, openSetupUrl } = useAppStore.getState()
  const { chip, tone, line, button } = engineCard(setup, CLI_ENGINES[engine])
  const isRunning = setup.phase === "connecting"
  const hasNews = isRunning || setup.phase === "error" || setup.lastLog !== ""
  useEffect(() => {
    if (isWanted) place.current?.scrollIntoView({ block: "nearest", behavior: "smooth" })
  }, [isWanted])

  return (
    <Entry
      off={!setup.supported}
      icon={<EngineIcon engine={engine} size={16} />}
      name={<b ref={place}>{CLI_ENGINES[engine].name}</b>}
      mark={<StatusChip tone={tone}>{chip}</StatusChip>}
      detail={line}
      actions={
        button ? (
          <Button
            variant={button.isMain ? "primary" : "ghost"}
            size="sm"
            disabled={!hasAppBridge()}
            title={hasAppBridge() ? undefined : "Available in the desktop app"}
            onClick={() => (button.action === "login" ? loginCli : connectCli)(engine)}
          >
            {button.label}
          </Button>
        ) : (
          isRunning && isReady(setup) && <Check className="i text-ok" aria-hidden="true" />
        )
      }
    >
      {!setup.supported && engine === "grok" && (
        <Button variant="subtle" size="sm" onClick={() => openSetupUrl(GROK_HELP_PAGE)}>
          How to set up Grok in WSL2
        </Button>
      )}
      {setup.supported && setup.sunset?.note && !isReady(setup) && <Notice kind="warn">{setup.sunset.note}</Notice>}
      {setup.supported && hasNews && <SetupProgressPanel tool={engine} setup={setup} />}
    </Entry>
  )
}
