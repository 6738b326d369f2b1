import { type ReactNode, useEffect, useRef } from "react"
import { cx } from "../../kit/index.ts"

interface MobileListRowProps {
  icon: ReactNode
  title: ReactNode
  sub?: ReactNode
  /** An age, a mark or a button's worth of text at the right. */
  trailing?: ReactNode
  onClick: () => void
  /** Also for a right click. */
  onLongPress?: (() => void) | undefined
  selected?: boolean
}

const LONG_PRESS_MS = 500

export function MobileListRow({ icon, title, sub, trailing, selected, onClick, onLongPress }: MobileListRowProps) {
  return (
    <button type="button" className={cx("phone-row", { selected })} {...usePresses(onClick, onLongPress)}>
      <i className="tile-icon">{icon}</i>
      <span>
        <b>{title}</b>
        {sub && <small>{sub}</small>}
      </span>
      {trailing && <time>{trailing}</time>}
    </button>
  )
}

/** Tells a tap from a long press, which must not also count as the tap that ends it. */
function usePresses(onClick: () => void, onLongPress: (() => void) | undefined) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const hasFired = useRef(false)
  const stop = () => clearTimeout(timer.current)
  useEffect(() => () => clearTimeout(timer.current), [])
  if (!onLongPress) return { onClick }
  return {
    onPointerDown: ({ button }: { button: number }) => {
      stop()
      hasFired.current = false
      if (button !== 0) return
      timer.current = setTimeout(() => {
        hasFired.current = true
        onLongPress()
      }, LONG_PRESS_MS)
    },
    onPointerUp: stop,
    onPointerLeave: stop,
    onPointerCancel: stop,
    onClick: () => {
      if (!hasFired.current) onClick()
      hasFired.current = false
    },
    // A finger that stays down raises this event too; the press counts once.
    onContextMenu: (event: { preventDefault: () => void }) => {
      event.preventDefault()
      stop()
      if (!hasFired.current) onLongPress()
    },
  }
}
