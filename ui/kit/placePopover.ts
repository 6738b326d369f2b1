export interface PopoverPlacement {
  readonly placement: "auto" | "up" | "down"
  readonly align: "left" | "right"
  readonly width?: number | undefined
  readonly matchWidth: boolean
  readonly grow: boolean
  readonly gap: number
}

/** Pixels of the window. Either `top` or `bottom` is given. */
export interface PopoverPosition {
  readonly left: number
  readonly top?: number
  readonly bottom?: number
  readonly width?: number | "max-content"
  readonly minWidth?: number
  readonly up: boolean
}

type Edges = Pick<DOMRect, "left" | "right" | "top" | "bottom" | "width">
type Size = { readonly width: number; readonly height: number }

const HEIGHT_BEFORE_MEASURED = 300
const MARGIN = 8

export function placePopover(anchor: Edges, screen: Size, panel: Size | null, wish: PopoverPlacement): PopoverPosition {
  const height = panel?.height ?? HEIGHT_BEFORE_MEASURED
  const roomBelow = screen.height - anchor.bottom
  const up =
    wish.placement === "up" || (wish.placement === "auto" && roomBelow < height + wish.gap && anchor.top > roomBelow)

  const fixedWidth = wish.matchWidth ? (wish.grow ? undefined : anchor.width) : wish.width
  const knownWidth = fixedWidth ?? panel?.width
  const wishedLeft = wish.align === "right" ? anchor.right - (knownWidth ?? anchor.width) : anchor.left
  const left =
    knownWidth === undefined ? wishedLeft : Math.max(MARGIN, Math.min(wishedLeft, screen.width - knownWidth - MARGIN))

  return {
    left,
    up,
    ...(up ? { bottom: screen.height - anchor.top + wish.gap } : { top: anchor.bottom + wish.gap }),
    ...(wish.matchWidth && wish.grow
      ? { width: "max-content" as const, minWidth: anchor.width }
      : fixedWidth !== undefined && { width: fixedWidth }),
  }
}
