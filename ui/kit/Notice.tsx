import { CircleAlert, CircleCheck, TriangleAlert } from "lucide-react"
import type { ReactNode } from "react"
import { cx } from "./cx.ts"

const icons = { bad: CircleAlert, ok: CircleCheck, warn: TriangleAlert }

interface NoticeProps {
  kind: keyof typeof icons
  children: ReactNode
  /** The way on, at the right. */
  action?: ReactNode
  /** Not read out by itself, because it may have stood there for long. */
  isOld?: boolean
}

/** Says in its place what came of something, or what stands in the way. */
export function Notice({ kind, children, action, isOld = false }: NoticeProps) {
  const Icon = icons[kind]
  return (
    <div className={cx("notice", kind)} role={isOld ? undefined : kind === "bad" ? "alert" : "status"}>
      <Icon className="i" />
      <div>{children}</div>
      {action}
    </div>
  )
}
