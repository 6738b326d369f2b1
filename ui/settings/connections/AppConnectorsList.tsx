import { useState } from "react"
import { SearchField, TitledBlock } from "../../kit/index.ts"
import { type Connector, filterConnectors, remoteConnectors } from "../../models/connectors.ts"
import { CliConnectorCard } from "./CliConnectorCard.tsx"
import { McpConnectorCard } from "./McpConnectorCard.tsx"
import { NoAppsNotice } from "./NoAppsNotice.tsx"
import { RemoteConnectorCard } from "./RemoteConnectorCard.tsx"

export function AppConnectorsList() {
  const [query, setQuery] = useState("")
  const found = filterConnectors(query)
  return (
    <TitledBlock
      title="Apps"
      desc="Connect business tools to your own account with a one-time sign-in — nothing to install. Chats then drive them, gated by each chat’s permission mode."
    >
      <div className="stack">
        <NoAppsNotice />
        <SearchField
          label="Search apps"
          placeholder={`Search ${remoteConnectors.length} apps…`}
          value={query}
          onChange={setQuery}
        />
        {found.length === 0 ? (
          <p className="faint">No apps match “{query}”.</p>
        ) : (
          <ul className="entries">
            {found.map((connector) => (
              <ConnectorCard key={connector.id} connector={connector} />
            ))}
          </ul>
        )}
      </div>
    </TitledBlock>
  )
}

function ConnectorCard({ connector }: { connector: Connector }) {
  switch (connector.mode) {
    case "remote":
      return <RemoteConnectorCard connector={connector} />
    case "cli":
      return <CliConnectorCard connector={connector} />
    case "mcp":
      return <McpConnectorCard connector={connector} />
  }
}
