import type { SyntheticEvent } from "react"

const stop = (event: SyntheticEvent) => event.stopPropagation()

/**
 * React passes events of a panel at the end of the body on to the component that opened it. A press inside a menu must
 * not count as a press on the row that the menu belongs to.
 */
export const ownPresses = {
  onClick: stop,
  onDoubleClick: stop,
  onMouseDown: stop,
  onPointerDown: stop,
  onContextMenu: stop,
}
