import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react"
import { FloatingPanel, type FloatingPanelProps } from "./FloatingPanel.tsx"
import { type PopoverPlacement, type PopoverPosition, placePopover } from "./placePopover.ts"
import { textScale } from "./textScale.ts"

export interface AnchoredPopoverProps extends Pick<FloatingPanelProps, "className" | "role" | "label" | "describedBy"> {
  anchorRef: RefObject<Element | null>
  open: boolean
  /** Called on a press outside and on Escape. */
  onClose: () => void
  children?: ReactNode
  /** "auto" opens upward when there is more room above and too little below. */
  placement?: PopoverPlacement["placement"]
  /** The edge of the anchor that the panel lines up with. */
  align?: PopoverPlacement["align"]
  width?: number | undefined
  /** As wide as the anchor; with `grow` at least as wide. */
  matchWidth?: boolean
  grow?: boolean
  gap?: number
}

const CLEARANCE_PX = 10

/** A panel tied to an element, at the end of the body, so that nothing cuts it off. */
export function AnchoredPopover({
  anchorRef,
  open,
  onClose,
  children,
  className,
  role,
  label,
  describedBy,
  ...wish
}: AnchoredPopoverProps) {
  const { placement = "auto", align = "left", width, matchWidth = false, grow = false, gap = 6 } = wish
  const panel = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState<PopoverPosition | null>(null)

  useLayoutEffect(() => {
    if (!open) return
    const place = () => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      if (!anchor) return
      const scale = textScale()
      // The size in the layout: the entrance would make the panel look smaller for a moment.
      const size = panel.current && {
        width: panel.current.offsetWidth * scale,
        // One that was cut down to the room below needs more than it has.
        height: panel.current.offsetHeight * scale + CLEARANCE_PX,
      }
      const next = placePopover(anchor, { width: window.innerWidth, height: window.innerHeight }, size, {
        placement,
        align,
        width: width && width * scale,
        matchWidth,
        grow,
        gap,
      })
      setPosition((before) => (before && samePosition(before, next) ? before : next))
    }
    place()
    const frame = requestAnimationFrame(place)
    window.addEventListener("scroll", place, { capture: true, passive: true })
    window.addEventListener("resize", place, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener("scroll", place, true)
      window.removeEventListener("resize", place)
      setPosition(null)
    }
  }, [open, anchorRef, placement, align, width, matchWidth, grow, gap])

  const { up = false, ...place } = position ?? {}
  return (
    <FloatingPanel
      ref={panel}
      place={open && position ? { ...place, left: position.left } : null}
      onClose={onClose}
      from={up ? "below" : "above"}
      className={className}
      role={role}
      label={label}
      describedBy={describedBy}
    >
      {children}
    </FloatingPanel>
  )
}

function samePosition(a: PopoverPosition, b: PopoverPosition): boolean {
  return a.left === b.left && a.top === b.top && a.bottom === b.bottom && a.width === b.width && a.up === b.up
}
