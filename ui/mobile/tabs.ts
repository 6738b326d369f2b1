import { type ComponentType, lazy } from "react"
import type { NavTab } from "../../common/records/workspace.ts"
import { NAV_TABS } from "../kit/display/navTabs.ts"
import { MobileChatsScreen } from "./chats/MobileChatsScreen.tsx"

function screen(load: () => Promise<ComponentType>): ComponentType {
  return lazy(async () => ({ default: await load() }))
}

interface MobileTab {
  readonly key: NavTab
  readonly label: string
  readonly Screen: ComponentType
}

const tabs: readonly MobileTab[] = [
  { key: "sessions", label: "Chats", Screen: MobileChatsScreen },
  {
    key: "library",
    label: "Library",
    Screen: screen(() => import("./documents/MobileDocumentsScreen.tsx").then((area) => area.MobileDocumentsScreen)),
  },
  {
    key: "workflows",
    label: "Flows",
    Screen: screen(() => import("./workflows/MobileWorkflowsScreen.tsx").then((area) => area.MobileWorkflowsScreen)),
  },
  {
    key: "memory",
    label: "Memory",
    Screen: screen(() => import("./memory/MobileMemoryScreen.tsx").then((area) => area.MobileMemoryScreen)),
  },
  {
    key: "forktree",
    label: "Forks",
    Screen: screen(() => import("./chats/MobileForkTreeScreen.tsx").then((area) => area.MobileForkTreeScreen)),
  },
  {
    key: "settings",
    label: "Settings",
    Screen: screen(() => import("./account/MobileAccountScreen.tsx").then((area) => area.MobileAccountScreen)),
  },
]

/** The phone's tabs in the order of the bar. They are the desktop's, under shorter names. */
export const MOBILE_TABS = tabs.map((tab) => ({ ...tab, Icon: NAV_TABS.find(({ key }) => key === tab.key)!.icon }))
