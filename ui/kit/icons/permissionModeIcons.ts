import { ClipboardList, Eye, type LucideIcon, ScanSearch, ShieldCheck, ShieldOff } from "lucide-react"
import type { PermissionMode } from "../../../common/records/tools.ts"

export const PERMISSION_MODE_ICONS: Readonly<Record<PermissionMode, LucideIcon>> = {
  plan: ClipboardList,
  review: ScanSearch,
  readonly: Eye,
  auto: ShieldCheck,
  bypass: ShieldOff,
}
