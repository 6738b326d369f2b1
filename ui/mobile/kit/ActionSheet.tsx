import type { ReactNode } from "react"
import { cx } from "../../kit/index.ts"
import { BottomSheet } from "./BottomSheet.tsx"

export interface SheetAction {
  readonly label: string
  /** 20 px. */
  readonly icon?: ReactNode
  readonly danger?: boolean
  readonly onClick: () => void
}

interface ActionSheetProps {
  open: boolean
  onClose: () => void
  title: string
  actions: readonly SheetAction[]
}

/** What can be done with one thing. */
export function ActionSheet({ open, onClose, title, actions }: ActionSheetProps) {
  return (
    <BottomSheet open={open} onClose={onClose} title={title}>
      {actions.map(({ label, icon, danger, onClick }) => (
        <button
          key={label}
          type="button"
          className={cx("sheet-row", { danger })}
          onClick={() => {
            onClose()
            onClick()
          }}
        >
          {icon}
          <span className="cut">{label}</span>
        </button>
      ))}
    </BottomSheet>
  )
}
