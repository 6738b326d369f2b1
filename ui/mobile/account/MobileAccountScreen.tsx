import { Check, LogOut } from "lucide-react"
import { type CSSProperties, type ReactNode, useEffect, useState } from "react"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { cx } from "../../kit/index.ts"
import { type Connector, remoteConnectors } from "../../models/connectors.ts"
import { NoAppsNotice } from "../../settings/connections/NoAppsNotice.tsx"
import { useAppStore } from "../../state/store.ts"
import { LoadingPane, MobileButton, MobileScreen, useConfirmSheet } from "../kit/index.ts"
import { useAskedSettings } from "./AskedSettingsScreen.tsx"
import { FriendsSection } from "./FriendsSection.tsx"

/** The few settings that a phone offers. */
export function MobileAccountScreen() {
  const email = useAppStore((state) => state.account?.email)
  const [confirmation, openConfirm] = useConfirmSheet()
  useAskedSettings()
  if (email === undefined) return <LoadingPane />
  const askToSignOut = () =>
    openConfirm({
      title: "Sign out?",
      body: "Chats and documents stay in your account and on this device.",
      confirmLabel: "Sign out",
      danger: true,
      onConfirm: () => void useAppStore.getState().signOut(),
    })
  return (
    <MobileScreen>
      <div className="phone-cards">
        <section className="phone-card identity">
          <i className="account">{(email[0] ?? "·").toUpperCase()}</i>
          <b className="cut">{email}</b>
        </section>
        <ConnectedApps />
        <FriendsSection />
        <AccentCard />
        <p className="phone-text">
          Team management, connections and advanced settings live in the desktop app and the browser at full width.
        </p>
        <MobileButton tone="danger" onClick={askToSignOut}>
          <LogOut className="i" /> Sign out
        </MobileButton>
      </div>
      {confirmation}
    </MobileScreen>
  )
}

function SettingsCard({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="phone-card">
      <h2>{title}</h2>
      {children}
    </section>
  )
}

const APPS_AT_FIRST = 6

function ConnectedApps() {
  const statuses = useAppStore((state) => state.connectorStatus)
  // All of them would push everything else far out of sight.
  const [showsAll, setShowsAll] = useState(remoteConnectors.length <= APPS_AT_FIRST)
  const shown = remoteConnectors.filter(({ id }, index) => showsAll || index < APPS_AT_FIRST || statuses[id])
  const [connectingId, setConnectingId] = useState<string | null>(null)
  useEffect(() => void useAppStore.getState().refreshConnectorStatus(), [])
  const connect = async (id: string) => {
    const { connectConnector, pushToast } = useAppStore.getState()
    setConnectingId(id)
    const started = await connectConnector(id)
    setConnectingId(null)
    if (started.ok)
      pushToast({ kind: "info", text: "Finish signing in from the tab that just opened, then come back." })
    else pushToast({ kind: "warn", text: started.error || "Could not start the connection." })
  }
  return (
    <SettingsCard title="Connected apps">
      {remoteConnectors.length === 0 && <p>No connectable apps on this account.</p>}
      <NoAppsNotice />
      <ul className="phone-apps">
        {shown.map((app) => (
          <AppRow
            key={app.id}
            app={app}
            isConnecting={app.id === connectingId}
            onConnect={() => void connect(app.id)}
          />
        ))}
      </ul>
      {!showsAll && (
        <MobileButton tone="quiet" onClick={() => setShowsAll(true)}>
          Show all {remoteConnectors.length} apps
        </MobileButton>
      )}
    </SettingsCard>
  )
}

function AppRow({ app, isConnecting, onConnect }: { app: Connector; isConnecting: boolean; onConnect: () => void }) {
  const isConnected = useAppStore((state) => state.connectorStatus[app.id] === true)
  return (
    <li>
      <AppIcon id={app.id} name={app.name} size={24} />
      <div>
        <b>{app.name}</b>
        <small>{isConnected ? "Connected — @-mention it in any chat" : app.blurb}</small>
      </div>
      {isConnected ? (
        <span className="on">
          <Check className="i i14" /> On
        </span>
      ) : (
        <MobileButton tone="quiet" busy={isConnecting} onClick={onConnect}>
          Connect
        </MobileButton>
      )}
    </li>
  )
}

const MOBILE_ACCENT_CHOICES = ["#6AD4A3", "#7AA2F7", "#B8A4FF", "#E6B45C", "#E5728A", "#82C8E5"]

function AccentCard() {
  const accent = useAppStore((state) => state.settings.accent)
  const isOwnChoice = useAppStore((state) => state.settings.accentUserSet === true)
  const teamAccent = useAppStore((state) => state.account?.orgConfig?.branding?.accent)
  const { patchSettings } = useAppStore.getState()
  return (
    <SettingsCard title="Accent colour">
      <div className="phone-swatches">
        {MOBILE_ACCENT_CHOICES.map((color) => (
          <button
            key={color}
            type="button"
            className={cx({ on: color === accent })}
            aria-label={`Accent ${color}`}
            aria-pressed={color === accent}
            style={{ "--c": color } as CSSProperties}
            onClick={() => patchSettings({ accent: color, accentUserSet: true })}
          />
        ))}
      </div>
      {teamAccent && !isOwnChoice && <p>Using your team's colour. Pick one above to use your own instead.</p>}
      {teamAccent && isOwnChoice && (
        <MobileButton tone="quiet" onClick={() => patchSettings({ accent: teamAccent, accentUserSet: false })}>
          Use my team's colour
        </MobileButton>
      )}
    </SettingsCard>
  )
}
