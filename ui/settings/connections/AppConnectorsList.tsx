import { Search, X } from "lucide-react"
import { useState } from "react"
import { IconButton, TitledBlock } from "../../shell/kit/index.ts"
import { type Connector, filterConnectors, remoteConnectors } from "../../terminals/connectors.ts"
import { CliConnectorCard } from "./CliConnectorCard.tsx"
import { McpConnectorCard } from "./McpConnectorCard.tsx"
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
        <label className="field">
          <Search className="i i14" />
          <input
            placeholder={`Search ${remoteConnectors.length} apps…`}
            aria-label="Search apps"
            value={query}
            onChange={(event) => setQuery(event.currentTarget.value)}
          />
          {query && (
            <IconButton title="Clear" className="small" onClick={() => setQuery("")}>
              <X className="i i14" />
            </IconButton>
          )}
        </label>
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
