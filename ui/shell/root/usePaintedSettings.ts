import { useEffect, useInsertionEffect, useState } from "react"
import { setTextScale } from "../../kit/textScale.ts"
import { useAppStore } from "../../state/store.ts"
import { AccentPainter } from "../accent/AccentPainter.ts"

/**
 * Writes the settings that the style sheets follow to the root element, before any component measures itself: afterwards
 * the whole page would be styled a second time.
 */
export function usePaintedSettings(): void {
  const accent = useAppStore((state) => state.settings.accent)
  const fontScale = useAppStore((state) => state.settings.fontScale)
  const reduceMotion = useAppStore((state) => state.settings.reduceMotion)
  const [painter] = useState(() => new AccentPainter())

  useInsertionEffect(() => setTextScale(fontScale), [fontScale])
  useInsertionEffect(() => {
    document.documentElement.classList.toggle("pmr-still", reduceMotion)
  }, [reduceMotion])
  useInsertionEffect(() => {
    painter.paint(accent, !useAppStore.getState().settings.reduceMotion)
  }, [painter, accent])
  useEffect(() => () => painter.stop(), [painter])
}
