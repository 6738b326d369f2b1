import { Brain, GitFork, LibraryBig, type LucideIcon, MessagesSquare, SlidersHorizontal, Workflow } from "lucide-react"
import type { NavTab } from "../../../common/records/workspace.ts"

export const NAV_TABS: readonly { readonly key: NavTab; readonly label: string; readonly icon: LucideIcon }[] = [
  { key: "sessions", label: "Sessions", icon: MessagesSquare },
  { key: "forktree", label: "Fork Tree", icon: GitFork },
  { key: "library", label: "Library", icon: LibraryBig },
  { key: "workflows", label: "Workflows", icon: Workflow },
  { key: "memory", label: "Memory", icon: Brain },
  { key: "settings", label: "Settings", icon: SlidersHorizontal },
]
