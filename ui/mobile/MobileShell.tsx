import "./phone.css"
import { m } from "framer-motion"
import { Suspense } from "react"
import { BroadcastConfirmCard } from "../chat/cards/BroadcastConfirmCard.tsx"
import { BrandLogo, useBranding } from "../kit/brand/Brand.tsx"
import { cx, LoadingState, PANEL_EASE } from "../kit/index.ts"
import { useSoftKeyboard } from "../kit/softKeyboard.ts"
import { orgDisabledTabs } from "../models/orgPolicy.ts"
import { ToastStack } from "../shell/toasts/ToastStack.tsx"
import { useAppStore } from "../state/store.ts"
import { MobileNavProvider } from "./mobileNav.ts"
import { MOBILE_TABS } from "./tabs.ts"
import { useScreenStack } from "./useScreenStack.ts"

/** The workspace on a phone: a tab, and over it the screens that were opened from it. */
export function MobileShell() {
  const tab = useAppStore((state) => state.nav)
  const keyboardIsUp = useSoftKeyboard()
  const { top, nav } = useScreenStack(tab)
  const Screen = (MOBILE_TABS.find(({ key }) => key === tab) ?? MOBILE_TABS[0]!).Screen
  return (
    <MobileNavProvider value={nav}>
      <div className="phone safe-sides">
        {!top && <MobileTopBar />}
        <div className="phone-content">
          {/* What is covered keeps its place and what was typed there. */}
          <div key={tab} className={cx("phone-layer", { covered: top })} inert={top !== undefined}>
            <Suspense fallback={<LoadingState />}>
              <Screen />
            </Suspense>
          </div>
          {top && (
            <m.div
              key={top.key}
              className="phone-layer"
              initial={{ x: "12%", opacity: 0 }}
              animate={{ x: 0, opacity: 1 }}
              transition={{ duration: 0.22, ease: PANEL_EASE }}
            >
              <Suspense fallback={<LoadingState />}>{top.screen}</Suspense>
            </m.div>
          )}
          <BroadcastConfirmCard />
        </div>
        {!top && !keyboardIsUp && <MobileTabBar />}
      </div>
      <ToastStack />
    </MobileNavProvider>
  )
}

function MobileTopBar() {
  const tab = useAppStore((state) => state.nav)
  const email = useAppStore((state) => state.account?.email)
  const isSignedIn = useAppStore((state) => state.auth.status === "signedIn")
  const { appName } = useBranding()
  return (
    <header className="phone-top safe-top">
      <div>
        <BrandLogo size={19} />
        <h1>{MOBILE_TABS.find(({ key }) => key === tab)?.label ?? appName}</h1>
        <button
          type="button"
          className="account"
          title={email || "Account"}
          aria-label={email ? `Account ${email}` : "Account"}
          onClick={() => useAppStore.getState().setNav("settings")}
        >
          {(email?.[0] ?? "·").toUpperCase()}
          <i className={cx("dot", { ok: isSignedIn })} />
        </button>
      </div>
    </header>
  )
}

function MobileTabBar() {
  const current = useAppStore((state) => state.nav)
  const account = useAppStore((state) => state.account)
  const disabled = orgDisabledTabs(account)
  return (
    <nav className="phone-tabs safe-bottom" aria-label="Sections">
      <div>
        {MOBILE_TABS.filter(({ key }) => !disabled.has(key)).map(({ key, label, Icon }) => (
          <button
            key={key}
            type="button"
            aria-current={key === current ? "page" : undefined}
            onClick={() => useAppStore.getState().setNav(key)}
          >
            <Icon className="i i20" />
            <span className="cut">{label}</span>
          </button>
        ))}
      </div>
    </nav>
  )
}
