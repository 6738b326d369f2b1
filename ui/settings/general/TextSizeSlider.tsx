import { type CSSProperties, useEffect, useRef, useState } from "react"
import { useAppStore } from "../../state/store.ts"

const [SMALLEST, LARGEST, STEP] = [0.85, 1.25, 0.05]

/** The size changes when the thumb is let go: the slider itself grows with it, and would run from under the pointer. */
export function TextSizeSlider() {
  const fontScale = useAppStore((state) => state.settings.fontScale)
  const input = useRef<HTMLInputElement>(null)
  const [shown, setShown] = useState(fontScale)
  useEffect(() => setShown(fontScale), [fontScale])
  useEffect(() => {
    const slider = input.current
    const write = () => useAppStore.getState().patchSettings({ fontScale: Number(slider?.value) })
    slider?.addEventListener("change", write)
    return () => slider?.removeEventListener("change", write)
  }, [])

  const filled = { "--at": (shown - SMALLEST) / (LARGEST - SMALLEST) } as CSSProperties
  return (
    <div className="slider-row">
      <input
        ref={input}
        type="range"
        className="slider"
        aria-label="Text size"
        min={SMALLEST}
        max={LARGEST}
        step={STEP}
        value={shown}
        style={filled}
        onChange={(event) => setShown(Number(event.currentTarget.value))}
      />
      <output>{Math.round(shown * 100)}%</output>
    </div>
  )
}
