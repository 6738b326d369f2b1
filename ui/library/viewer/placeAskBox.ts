export const ASK_BOX_WIDTH = 384
const ASK_BOX_HEIGHT = 172
const MARGIN = 10

interface Box {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

/** Below the section, else above it, else at the lower edge. `section` is measured as the document is drawn, at `scale`. */
export function placeAskBox(
  section: Box,
  scale: number,
  area: { readonly width: number; readonly height: number },
): { readonly left: number; readonly top: number } {
  const top = section.y * scale
  const room = area.height - MARGIN - ASK_BOX_HEIGHT
  const below = top + section.h * scale + MARGIN
  const above = Math.max(MARGIN, top - ASK_BOX_HEIGHT - MARGIN)
  const place = below <= room ? below : above <= room ? above : Math.max(MARGIN, room)
  const rightmost = Math.max(MARGIN, area.width - ASK_BOX_WIDTH - MARGIN)
  return { left: Math.min(Math.max(section.x * scale, MARGIN), rightmost), top: place }
}
