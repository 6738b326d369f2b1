import { blendAccents, hexToRgb, isHexColor, lightenAccent, type Rgb, rotateHue } from "./colors.ts"

const DURATION_MS = 600

function applyAccent(accent: Rgb): void {
  const { style } = document.documentElement
  style.setProperty("--accent", accent.join(" "))
  style.setProperty("--accent-2", lightenAccent(accent).join(" "))
  style.setProperty("--accent-3", rotateHue(accent, -28).join(" "))
}

/** Carries the page's colour from one accent to the next. */
export class AccentPainter {
  private shown: Rgb | undefined
  private frame = 0
  private fallback: ReturnType<typeof setTimeout> | undefined

  /** A malformed colour leaves everything as it is. */
  paint(hex: string, animated: boolean): void {
    if (!isHexColor(hex)) return
    this.stop()
    const target = hexToRgb(hex)
    const from = this.shown
    if (!from || !animated) {
      this.show(target)
      return
    }
    const start = performance.now()
    const step = (now: number) => {
      const progress = Math.min(Math.max((now - start) / DURATION_MS, 0), 1)
      this.show(blendAccents(from, target, progress))
      if (progress < 1) this.frame = requestAnimationFrame(step)
      else clearTimeout(this.fallback)
    }
    this.frame = requestAnimationFrame(step)
    // A hidden window gets no frames.
    this.fallback = setTimeout(() => {
      this.stop()
      this.show(target)
    }, DURATION_MS + 100)
  }

  stop(): void {
    cancelAnimationFrame(this.frame)
    clearTimeout(this.fallback)
  }

  private show(color: Rgb): void {
    this.shown = color
    applyAccent(color)
  }
}
