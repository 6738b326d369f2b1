const PROPERTY = "--text-scale"

/** The user's text size, 1 for normal. The page's boxes are drawn larger by it as a whole. */
export function textScale(): number {
  return Number(document.documentElement.style.getPropertyValue(PROPERTY)) || 1
}

export function setTextScale(scale: number): void {
  document.documentElement.style.setProperty(PROPERTY, String(scale))
}
