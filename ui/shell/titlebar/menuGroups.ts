import type { NavTab } from "../../../common/records/workspace.ts"
import { getBridge } from "../../bridge.ts"
import { NAV_TABS } from "../../kit/display/navTabs.ts"
import { type AppStore, useAppStore } from "../../state/store.ts"
import { hasWindowControls } from "./windowControls.ts"

interface AppMenuItem {
  readonly label: string
  /** The tab that it shows; gone when the account's team switches the tab off. */
  readonly tab?: NavTab
  readonly run: (app: AppStore) => unknown
}

const onlyWithWindow = (item: AppMenuItem): readonly AppMenuItem[] => (hasWindowControls ? [item] : [])

export const MENU_GROUPS: readonly { readonly name: string; readonly items: readonly AppMenuItem[] }[] = [
  {
    name: "File",
    items: [
      {
        label: "New chat",
        run: (app) => {
          app.setNav("sessions")
          app.createChat()
        },
      },
      { label: "Sign out", run: (app) => app.signOut() },
      ...onlyWithWindow({ label: "Exit", run: () => getBridge()?.close?.() }),
    ],
  },
  {
    name: "View",
    items: [
      ...NAV_TABS.map(({ key, label }): AppMenuItem => ({ label, tab: key, run: (app) => app.setNav(key) })),
      { label: "Toggle sidebar", run: (app) => app.patchUI({ sidebarCollapsed: !app.ui.sidebarCollapsed }) },
      ...onlyWithWindow({ label: "Toggle maximize", run: () => getBridge()?.toggleMaximize?.() }),
    ],
  },
  {
    name: "Help",
    items: [
      { label: "Keyboard shortcuts", run: (app) => app.toggleShortcuts(true) },
      { label: "Quick actions", run: (app) => app.toggleCommandPalette(true) },
    ],
  },
]

export function runAppMenuItem(item: AppMenuItem): void {
  void item.run(useAppStore.getState())
}
