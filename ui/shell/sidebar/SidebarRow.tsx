import { type ComponentProps, type ReactNode, useState } from "react"
import { cx, wholeTextWhenCut } from "../../kit/index.ts"
import { useViewport } from "../../kit/viewport.ts"

/** What the tree tells each of its rows. */
export interface RowInTree {
  readonly rowKey: string
  /** Tab reaches one row of the tree; arrows go on from there. */
  readonly isTabStop: boolean
}

interface SidebarRowProps extends Omit<ComponentProps<"div">, "role" | "tabIndex">, RowInTree {
  level: number
  /** F2 begins it. */
  onRename?: (() => void) | undefined
  /** Buttons that appear with the pointer or the focus, over the end of the name. */
  tools?: ReactNode
}

export function SidebarRow({
  rowKey,
  isTabStop,
  level,
  onRename,
  tools,
  className,
  children,
  ...rest
}: SidebarRowProps) {
  const { isMobile } = useViewport()
  // A long list would spend most of its time on buttons that nobody sees.
  const [isNear, setIsNear] = useState(false)
  return (
    <div
      role="treeitem"
      data-row={rowKey}
      tabIndex={isTabStop ? 0 : -1}
      aria-level={level}
      className={cx("row", className)}
      // A finger comes to open the row. The focus that it brings shows them for the next touch.
      onPointerEnter={({ pointerType }) => pointerType !== "touch" && setIsNear(true)}
      onFocus={() => setIsNear(true)}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget) return
        if (event.key === "F2") onRename?.()
        else if (event.key === "Enter" || event.key === " ") event.currentTarget.click()
        else return
        event.preventDefault()
      }}
      {...rest}
    >
      {children}
      {tools && (isNear || isMobile) && <RowTools>{tools}</RowTools>}
    </div>
  )
}

/** The name of a row, on one line. A double click begins to rename it. */
export function RowName({ children, onRename }: { children: string; onRename?: () => void }) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has F2
    <span
      onMouseEnter={wholeTextWhenCut}
      onDoubleClick={(event) => {
        event.stopPropagation()
        onRename?.()
      }}
    >
      {children}
    </span>
  )
}

/** A group, so that its buttons are no part of the row's name. */
function RowTools({ children }: { children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    // biome-ignore lint/a11y/useKeyWithClickEvents: it only keeps presses of its buttons from the row
    <div
      role="group"
      className="tools"
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  )
}
