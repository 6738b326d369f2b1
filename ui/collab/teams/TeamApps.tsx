import { Plus, Search, X } from "lucide-react"
import { type CSSProperties, useState } from "react"
import { hexToRgba } from "../../../common/hexToRgba.ts"
import type { AutoConnectApp } from "../../../common/records/account.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { cx, IconButton, SelectField } from "../../kit/index.ts"
import { connectorAccent, connectorName, filterConnectors, remoteConnectors } from "../../models/connectors.ts"

const MAX_TEAM_AUTO_CONNECT_APPS = 12
const MAX_FOUND = 40

const modes = [
  { value: "prompt", label: "Ask each member" },
  { value: "shared", label: "Share mine" },
] as const

interface TeamAppsProps {
  apps: readonly AutoConnectApp[]
  onChange: (apps: readonly AutoConnectApp[]) => void
  /** The apps into which the server signs everybody at present. */
  sharedIds: readonly string[]
  isBusy: boolean
}

export function TeamApps({ apps, onChange, sharedIds, isBusy }: TeamAppsProps) {
  return (
    <>
      <p>
        Pick each app, then choose how members get access: <strong>Ask</strong> has them sign in to their own account
        with one click, and <strong>Share mine</strong> signs everyone in through the account you connected — they see
        nothing to set up.
      </p>
      {apps.length > 0 && (
        <ul className="team-apps">
          {apps.map((app) => (
            <li key={app.id}>
              <AppTile id={app.id} />
              <span className="cut grow">{connectorName(app.id)}</span>
              {app.mode === "shared" && <SharedMark isShared={sharedIds.includes(app.id)} />}
              <SelectField
                variant="ghost"
                align="right"
                menuWidth={220}
                ariaLabel={`Access to ${connectorName(app.id)}`}
                value={app.mode}
                options={modes}
                disabled={isBusy}
                onChange={(mode) => onChange(apps.map((other) => (other === app ? { ...app, mode } : other)))}
              />
              <IconButton
                title={`Remove ${connectorName(app.id)}`}
                disabled={isBusy}
                onClick={() => onChange(apps.filter((other) => other !== app))}
              >
                <X className="i i14" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      {apps.length < MAX_TEAM_AUTO_CONNECT_APPS && (
        <AppSearch
          known={apps.map(({ id }) => id)}
          isBusy={isBusy}
          onAdd={(id) => onChange([...apps, { id, mode: "prompt" }])}
        />
      )}
      {apps.some(({ mode }) => mode === "shared") && (
        <p>
          A shared app uses the account <strong>you</strong> connected, so anything a member does through it reaches
          that app as you. Every use is recorded in this team’s activity log with the member’s name.
        </p>
      )}
    </>
  )
}

function AppTile({ id }: { id: string }) {
  const style: CSSProperties = { background: hexToRgba(connectorAccent(id), 0.14) }
  return (
    <i className="app-tile" style={style}>
      <AppIcon id={id} name={connectorName(id)} size={14} />
    </i>
  )
}

const SharedMark = ({ isShared }: { isShared: boolean }) => (
  <span className={cx("shared-mark", isShared && "ok")}>{isShared ? "Shared" : "Save to share"}</span>
)

function AppSearch({
  known,
  isBusy,
  onAdd,
}: {
  known: readonly string[]
  isBusy: boolean
  onAdd: (id: string) => void
}) {
  const [query, setQuery] = useState("")
  const wanted = query.trim()
  const found = wanted ? filterConnectors(wanted).filter(({ id }) => !known.includes(id)) : []
  return (
    <div className="app-search">
      <label className="field">
        <Search className="i i14" />
        <input
          aria-label="Search apps"
          placeholder={`Search ${remoteConnectors.length} apps…`}
          value={query}
          onChange={({ currentTarget }) => setQuery(currentTarget.value)}
          onKeyDown={(event) => {
            // It must not save the setup that it stands in.
            if (event.key === "Enter") event.preventDefault()
          }}
        />
      </label>
      {wanted && found.length === 0 && <p>No apps match “{wanted}”.</p>}
      {found.length > 0 && (
        <ul>
          {found.slice(0, MAX_FOUND).map(({ id, name }) => (
            <li key={id}>
              <button
                type="button"
                className="item"
                disabled={isBusy}
                onClick={() => {
                  onAdd(id)
                  setQuery("")
                }}
              >
                <AppTile id={id} />
                <span className="cut">{name}</span>
                <Plus className="i i14" />
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
