export const ASK_BOX_WIDTH = 384
const ASK_BOX_HEIGHT = 172
const ASK_BOX_MARGIN = 10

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
  const room = area.height - ASK_BOX_MARGIN - ASK_BOX_HEIGHT
  const below = top + section.h * scale + ASK_BOX_MARGIN
  const above = Math.max(ASK_BOX_MARGIN, top - ASK_BOX_HEIGHT - ASK_BOX_MARGIN)
  const place = below <= room ? below : above <= room ? above : Math.max(ASK_BOX_MARGIN, room)
  const rightmost = Math.max(ASK_BOX_MARGIN, area.width - ASK_BOX_WIDTH - ASK_BOX_MARGIN)
  return { left: Math.min(Math.max(section.x * scale, ASK_BOX_MARGIN), rightmost), top: place }
}
