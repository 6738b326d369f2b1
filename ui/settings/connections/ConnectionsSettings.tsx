import { useEffect, useState } from "react"
import { getBridge } from "../../bridge.ts"
import { SegmentedControl, TitledBlock } from "../../kit/index.ts"
import { enabledCliEngines } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"
import { CodingAssistantsSetup } from "../assistants/CodingAssistantsSetup.tsx"
import { ApiKeysSettings } from "../keys/ApiKeysSettings.tsx"
import { McpServersSettings } from "../mcp/McpServersSettings.tsx"
import { ModelProvidersSettings } from "../providers/ModelProvidersSettings.tsx"
import { AppConnectorsList } from "./AppConnectorsList.tsx"

/** Each is one `TitledBlock`. */
const CONNECTION_TABS = [
  { value: "assistants", label: "Assistants", Page: CodingAssistantsSetup },
  { value: "apps", label: "Apps", Page: AppConnectorsList },
  { value: "models", label: "Model providers", Page: ModelProvidersSettings },
  { value: "keys", label: "API keys", Page: ApiKeysSettings },
  { value: "mcp", label: "MCP servers", Page: McpServersSettings },
] as const

const hasEnabledCliEngines = enabledCliEngines.length > 0

const everything = hasEnabledCliEngines
  ? "Coding assistants, cloud apps, model providers, API keys, and MCP tool servers — installed and"
  : "Cloud apps, model providers, API keys, and MCP tool servers — connected and"

function isOffered({ value }: (typeof CONNECTION_TABS)[number]): boolean {
  if (value === "assistants") return hasEnabledCliEngines
  // A host without connected apps answers nothing about them.
  return value !== "apps" || getBridge()?.connectors !== undefined
}

/** Everything outside the application that is connected without a terminal. */
export function ConnectionsSettings() {
  const tabs = CONNECTION_TABS.filter(isOffered)
  const pending = useAppStore((state) => state.ui.pendingConnectionsTab)
  const focusEngine = useAppStore((state) => state.ui.connectFocusEngine)
  const [chosen, setChosen] = useState<string | undefined>(pending ?? undefined)
  const { value, Page } = tabs.find((tab) => tab.value === chosen) ?? tabs[0]!

  useEffect(() => {
    const { refreshCliSetup, refreshPmrMcp, refreshConnectorStatus } = useAppStore.getState()
    if (hasEnabledCliEngines) void refreshCliSetup()
    void refreshPmrMcp()
    void refreshConnectorStatus()
  }, [])
  useEffect(() => {
    if (focusEngine && hasEnabledCliEngines) setChosen("assistants")
  }, [focusEngine])
  useEffect(() => {
    if (!pending) return
    setChosen(pending)
    useAppStore.getState().patchUI({ pendingConnectionsTab: null })
  }, [pending])

  return (
    <>
      <TitledBlock title="Connections" desc={`${everything} signed in for you, no terminal.`}>
        <SegmentedControl label="What is connected" value={value} options={tabs} onChange={setChosen} />
      </TitledBlock>
      <Page key={value} />
    </>
  )
}
