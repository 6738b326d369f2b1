import "./toasts.css"
import { AnimatePresence, m } from "framer-motion"
import { Check, Info, type LucideIcon, TriangleAlert, X } from "lucide-react"
import type { Toast } from "../../../common/records/workspace.ts"
import { cx, IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useFreeCorner } from "./useFreeCorner.ts"

const TOAST_ICONS: Readonly<Record<Toast["kind"], LucideIcon>> = { info: Info, warn: TriangleAlert, success: Check }
const TOAST_STYLES: Readonly<Record<Toast["kind"], string | undefined>> = {
  info: undefined,
  warn: "warn",
  success: "good",
}

export function ToastStack() {
  const toasts = useAppStore((state) => state.toasts)
  const dismissToast = useAppStore((state) => state.dismissToast)
  const corner = useFreeCorner(toasts.length > 0)
  return (
    <div className="toasts corner" style={corner} role="status">
      <AnimatePresence initial={false}>
        {toasts.map(({ id, kind, text }) => {
          const Icon = TOAST_ICONS[kind]
          return (
            <m.p
              key={id}
              layout="position"
              className={cx("toast", TOAST_STYLES[kind])}
              initial={{ opacity: 0, x: 24, scale: 0.96 }}
              animate={{ opacity: 1, x: 0, scale: 1 }}
              exit={{ opacity: 0, x: 24, scale: 0.96 }}
              transition={{ duration: 0.2 }}
            >
              <Icon className="i" />
              <span>{text}</span>
              <IconButton title="Dismiss" className="small" onClick={() => dismissToast(id)}>
                <X className="i i14" />
              </IconButton>
            </m.p>
          )
        })}
      </AnimatePresence>
    </div>
  )
}
