import {
  Brain,
  Building2,
  CircleUserRound,
  type LucideIcon,
  PlugZap,
  SlidersHorizontal,
  UsersRound,
} from "lucide-react"
import type { ComponentType } from "react"
import { FriendsSettings } from "../collab/friends/FriendsSettings.tsx"
import { TeamsPanel } from "../collab/teams/TeamsPanel.tsx"
import { AccountSettings } from "./account/AccountSettings.tsx"
import { ConnectionsSettings } from "./connections/ConnectionsSettings.tsx"
import { GeneralSettings } from "./general/GeneralSettings.tsx"
import { MemorySettings } from "./memory/MemorySettings.tsx"

export interface SettingsSection {
  /** What `pendingSettingsTab` of the store calls it. */
  readonly id: string
  readonly label: string
  /** Where the account's server bills nobody. */
  readonly labelWithoutBilling?: string
  readonly icon: LucideIcon
  /** Built from `TitledBlock`s. */
  readonly Page: ComponentType
}

/** In the order of the rail. */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = [
  { id: "general", label: "General", icon: SlidersHorizontal, Page: GeneralSettings },
  {
    id: "account",
    label: "Account & Billing",
    labelWithoutBilling: "Account",
    icon: CircleUserRound,
    Page: AccountSettings,
  },
  { id: "organization", label: "Team", icon: Building2, Page: TeamsPanel },
  { id: "friends", label: "Friends", icon: UsersRound, Page: FriendsSettings },
  { id: "connect", label: "Connections", icon: PlugZap, Page: ConnectionsSettings },
  { id: "memory", label: "Memory", icon: Brain, Page: MemorySettings },
]
