import {
  Archive,
  ArchiveRestore,
  Brain,
  CalendarClock,
  CircleX,
  Cloud,
  Cpu,
  FolderPlus,
  FolderTree,
  Gauge,
  GitFork,
  Link2,
  type LucideIcon,
  MessageSquare,
  Send,
  SlidersHorizontal,
  Trash2,
  Workflow,
} from "lucide-react"
import type { ActivityKind } from "../../../common/records/workspace.ts"

export interface EventIcon {
  readonly tint: "accent" | "muted" | "warning"
  readonly icon: LucideIcon
}

export const EVENT_ICONS: Readonly<Record<ActivityKind, EventIcon>> = {
  prompt_sent: { tint: "accent", icon: Send },
  chat_created: { tint: "accent", icon: MessageSquare },
  chat_forked: { tint: "accent", icon: GitFork },
  workflow_created: { tint: "accent", icon: Workflow },
  routine_created: { tint: "accent", icon: CalendarClock },
  memory_saved: { tint: "accent", icon: Brain },
  cloud_doc_created: { tint: "accent", icon: Cloud },
  project_created: { tint: "accent", icon: FolderPlus },
  group_created: { tint: "accent", icon: FolderTree },
  chats_linked: { tint: "accent", icon: Link2 },
  chat_archived: { tint: "muted", icon: Archive },
  chat_unarchived: { tint: "muted", icon: ArchiveRestore },
  chat_closed: { tint: "muted", icon: CircleX },
  model_changed: { tint: "muted", icon: Cpu },
  effort_changed: { tint: "muted", icon: Gauge },
  setting_changed: { tint: "muted", icon: SlidersHorizontal },
  routine_run: { tint: "muted", icon: CalendarClock },
  chat_moved: { tint: "muted", icon: FolderTree },
  chat_deleted: { tint: "warning", icon: Trash2 },
}
