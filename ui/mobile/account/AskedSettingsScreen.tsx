import { useEffect } from "react"
import { SettingsView } from "../../settings/SettingsView.tsx"
import { useAppStore } from "../../state/store.ts"
import { MobileHeader } from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"

/** Opens the section of the full settings that another screen leads to: where a model key is added, or a team is made. */
export function useAskedSettings(): void {
  const { push } = useMobileNav()
  const asked = useAppStore((state) => state.ui.pendingSettingsTab)
  useEffect(() => {
    if (asked && asked !== "friends") push(`settings:${asked}`, <AskedSettingsScreen />)
  }, [asked, push])
}

function AskedSettingsScreen() {
  const { pop } = useMobileNav()
  return (
    <div className="phone-screen">
      <MobileHeader title="Settings" onBack={pop} />
      <div className="phone-settings">
        <SettingsView />
      </div>
    </div>
  )
}
