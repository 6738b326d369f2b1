import { m } from "framer-motion"
import { NAV_TABS } from "../../kit/display/navTabs.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { useAppStore } from "../../state/store.ts"

export function TitleNavTabs() {
  const nav = useAppStore((state) => state.nav)
  const account = useAppStore((state) => state.account)
  const setNav = useAppStore((state) => state.setNav)
  const disabled = orgDisabledTabs(account)
  return (
    <nav className="tabs" aria-label="Views">
      {NAV_TABS.filter((tab) => !disabled.has(tab.key)).map(({ key, label, icon: Icon }) => (
        <button
          key={key}
          type="button"
          className="tab"
          title={label}
          aria-label={label}
          aria-current={key === nav ? "page" : undefined}
          onClick={() => setNav(key)}
        >
          {key === nav && (
            <m.i className="mark" layoutId="open-tab" transition={{ type: "spring", stiffness: 520, damping: 38 }} />
          )}
          <Icon className="i" />
          <span>{label}</span>
        </button>
      ))}
    </nav>
  )
}
