import { AnimatePresence, m, useIsPresent } from "framer-motion"
import {
  type CSSProperties,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react"
import { createPortal } from "react-dom"
import { cx } from "./cx.ts"
import { useEscape } from "./escape.ts"
import { moveFocusInside, useFocusInside } from "./focus.ts"
import { ownPresses } from "./layer.ts"
import { PANEL_EASE } from "./motion.ts"
import { textScale } from "./textScale.ts"
import { useWasEver } from "./useWasEver.ts"

/** Pixels of the window. */
export interface PanelPlace {
  readonly left: number
  readonly top?: number | undefined
  readonly bottom?: number | undefined
  readonly width?: number | "max-content" | undefined
  readonly minWidth?: number | undefined
}

export interface FloatingPanelProps {
  /** Null while it is closed. */
  place: PanelPlace | null
  onClose: () => void
  children?: ReactNode
  /** Moves up when it would reach below the window. */
  staysInside?: boolean
  /** The panel grows out of its upper or its lower edge. */
  from?: "above" | "below"
  className?: string | undefined
  role?: "menu" | "listbox" | "dialog" | undefined
  label?: string | undefined
  /** The id of what screen readers read out after the label. */
  describedBy?: string | undefined
  ref?: Ref<HTMLDivElement>
}

/** A panel above everything at a given place. A press anywhere else, of either button, closes it and does nothing more. */
export function FloatingPanel({ place, onClose, children, from = "above", ...rest }: FloatingPanelProps) {
  const isOpen = place !== null
  useEscape(isOpen, onClose)
  if (!useWasEver(isOpen)) return null
  return createPortal(
    <>
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only catches presses; the keyboard has Escape
        <div
          className="press-catcher"
          {...ownPresses}
          onMouseDown={(event) => {
            event.stopPropagation()
            event.preventDefault()
            onClose()
          }}
          onContextMenu={(event) => {
            event.stopPropagation()
            event.preventDefault()
          }}
        />
      )}
      <AnimatePresence>
        {place && (
          <Panel key="panel" place={place} from={from} {...rest}>
            {children}
          </Panel>
        )}
      </AnimatePresence>
    </>,
    document.body,
  )
}

const MARGIN_PX = 8

type PanelProps = Omit<FloatingPanelProps, "onClose" | "place"> & { place: PanelPlace }

function Panel({ place, children, from, staysInside, className, role, label, describedBy, ref }: PanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  const [moveUp, setMoveUp] = useState(0)
  useImperativeHandle(ref, () => panel.current!)
  // While it fades out it takes no more keys and presses.
  const isOpen = useIsPresent()
  useFocusInside(panel, isOpen, "panel")
  useLayoutEffect(() => {
    const element = panel.current
    if (!staysInside || !element) return
    const measure = () => setMoveUp(overhangBelow(element, place.top ?? 0))
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [staysInside, place.top])
  const takenPx = staysInside ? MARGIN_PX : (place.top ?? place.bottom ?? 0)
  const maxHeight = `calc(var(--window-height) - ${(takenPx + MARGIN_PX) / textScale()}px)`
  const away = { opacity: 0, scale: 0.98, y: from === "below" ? 6 : -6 }
  return (
    <m.div
      ref={panel}
      role={role}
      aria-label={label}
      aria-describedby={describedBy}
      tabIndex={-1}
      inert={!isOpen}
      className={cx("menu floating", className)}
      style={{ ...scaled({ ...place, top: place.top && place.top - moveUp }), maxHeight }}
      initial={away}
      animate={{ opacity: 1, scale: 1, y: 0 }}
      exit={away}
      transition={{ duration: 0.15, ease: PANEL_EASE }}
      onKeyDown={moveFocusInside}
      {...ownPresses}
    >
      {children}
    </m.div>
  )
}

function overhangBelow(panel: HTMLElement, top: number): number {
  return Math.max(0, top + panel.offsetHeight * textScale() + MARGIN_PX - window.innerHeight)
}

/** The panel itself is drawn at the user's text size, so its measures have to be given in that scale. */
function scaled(place: PanelPlace): CSSProperties {
  const scale = textScale()
  return Object.fromEntries(
    Object.entries(place).map(([name, value]) => [name, typeof value === "number" ? value / scale : value]),
  )
}
