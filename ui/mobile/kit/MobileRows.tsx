import { type ReactNode, type RefObject, useMemo } from "react"
import { useRowWindow } from "../../kit/index.ts"

interface MobileRowsProps<Item> {
  items: readonly Item[]
  /** What scrolls, with the list in it. */
  scroller: RefObject<HTMLElement | null>
  /** Draws one `MobileListRow`, with a key. */
  children: (item: Item) => ReactNode
}

/** The height of a `MobileListRow`. */
const ROW_PX = 60

/** A list that may be long: only the rows near the screen are drawn. */
export function MobileRows<Item>({ items, scroller, children }: MobileRowsProps<Item>) {
  const count = items.length
  const tops = useMemo(() => Array.from({ length: count }, (_, index) => index * ROW_PX), [count])
  const { first, end } = useRowWindow(scroller, tops)
  return (
    <div style={{ paddingTop: first * ROW_PX, paddingBottom: (count - Math.min(end, count)) * ROW_PX }}>
      {items.slice(first, end).map(children)}
    </div>
  )
}
