import {
  BookMarked,
  BookPlus,
  Briefcase,
  Building2,
  ChartColumn,
  ClipboardList,
  Database,
  FileSearch,
  FlaskConical,
  Gavel,
  Heart,
  History,
  LayoutDashboard,
  Lightbulb,
  type LucideIcon,
  Scale,
  Sigma,
  Sparkles,
  Stamp,
  Telescope,
  Workflow,
} from "lucide-react"
import type { CSSProperties } from "react"
import { cx } from "./cx.ts"

/** The names that playbooks and kinds of notes are stored with. */
const icons: Readonly<Record<string, LucideIcon>> = {
  BarChart3: ChartColumn,
  BookMarked,
  BookPlus,
  Briefcase,
  Building2,
  ClipboardList,
  Database,
  FileSearch,
  FlaskConical,
  Gavel,
  Heart,
  History,
  LayoutDashboard,
  Lightbulb,
  Scale,
  Sigma,
  Sparkles,
  Stamp,
  Telescope,
  Workflow,
}

interface NamedIconProps {
  name: string | undefined
  size?: number
  style?: CSSProperties
  className?: string
}

/** An icon by its stored name; a name that nobody knows shows a book. */
export function NamedIcon({ name = "", size = 16, style, className }: NamedIconProps) {
  const Icon = (Object.hasOwn(icons, name) && icons[name]) || BookMarked
  return <Icon className={cx("i", className)} style={{ width: size, height: size, ...style }} />
}
