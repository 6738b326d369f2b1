import { Command } from "lucide-react"
import { authorColor } from "../../../common/hash.ts"
import { useAppProfile } from "../../kit/appProfile.ts"
import { AppGlyph } from "../../kit/brand/AppGlyph.tsx"
import { BrandMark } from "../../kit/brand/Brand.tsx"
import { cx, IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { AppMenu } from "./AppMenu.tsx"
import { RecentActivityMenu } from "./RecentActivityMenu.tsx"
import { TitleNavTabs } from "./TitleNavTabs.tsx"
import { useSystemButtonsSettled } from "./useSystemButtonsSettled.ts"
import { WindowButtons } from "./WindowButtons.tsx"
import { hasWindowControls } from "./windowControls.ts"

/** The strip that moves the window. The minimal one has only the brand. */
export function TitleBar({ minimal = false }: { minimal?: boolean }) {
  const isSettled = useSystemButtonsSettled()
  return (
    <header className="bar">
      <div className="bar-side">
        {!minimal && <AppMenu />}
        <BrandMark size={20} />
        {!minimal && <ProfileBadge />}
      </div>
      {!minimal && <TitleNavTabs />}
      <div className="bar-side">
        {!minimal && (
          <div className={cx("bar-tools", { away: !isSettled })}>
            <RecentActivityMenu />
            <AssistantButton />
            <CommandPaletteButton />
            <AccountButton />
          </div>
        )}
        {hasWindowControls && <WindowButtons />}
      </div>
    </header>
  )
}

/** Tells a window with its own data apart from the normal one. */
function ProfileBadge() {
  const { profile } = useAppProfile()
  const email = useAppStore((state) => state.account?.email)
  if (!profile) return null
  const color = authorColor(profile)
  return (
    <span
      className="profile-badge"
      title={`Launch profile “${profile}” — its own userData, tokens and Library`}
      style={{ color, borderColor: `${color}66`, background: `${color}1f` }}
    >
      {profile.toUpperCase()}
      {email && <small>{email}</small>}
    </span>
  )
}

function AssistantButton() {
  const isOpen = useAppStore((state) => state.ui.assistantOpen)
  const isHinted = useAppStore((state) => state.ui.assistantHint)
  const toggleAssistant = useAppStore((state) => state.toggleAssistant)
  return (
    <IconButton
      title="Assistant (Ctrl+J)"
      active={isOpen}
      className={cx({ hinted: isHinted })}
      onClick={() => toggleAssistant()}
    >
      <AppGlyph />
    </IconButton>
  )
}

function CommandPaletteButton() {
  const toggleCommandPalette = useAppStore((state) => state.toggleCommandPalette)
  return (
    <IconButton title="Command palette (Ctrl+K)" onClick={() => toggleCommandPalette()}>
      <Command className="i" />
    </IconButton>
  )
}

function AccountButton() {
  const email = useAppStore((state) => state.account?.email)
  const isSignedIn = useAppStore((state) => state.auth.status === "signedIn")
  const setNav = useAppStore((state) => state.setNav)
  return (
    <button
      type="button"
      className="account"
      title={email || "Account"}
      aria-label={`Account${email ? ` ${email}` : ""}, ${isSignedIn ? "connected" : "offline"}`}
      onClick={() => setNav("settings")}
    >
      {(email?.[0] ?? "·").toUpperCase()}
      <i className={cx("dot", { ok: isSignedIn })} title={isSignedIn ? "Connected" : "Offline"} />
    </button>
  )
}
