import { accent, glide } from "./colors.ts"
import { keepInPage } from "./keepInPage.ts"
import { labelFor } from "./sections.ts"

const BOX = `position: fixed; z-index: 2147483646; box-sizing: border-box; pointer-events: none; opacity: 0;
  border: 2px solid ${accent()}; border-radius: 8px; background: ${accent(0.08)};
  transition: left .15s ${glide}, top .15s ${glide}, width .15s ${glide}, height .15s ${glide}, opacity .15s ${glide}`
const CHIP = `position: absolute; left: -2px; max-width: 70%; padding: 3px 8px; overflow: hidden; white-space: nowrap;
  text-overflow: ellipsis; background: ${accent()}; color: #fff; font: 600 11px/16px system-ui, sans-serif;
  text-shadow: 0 1px 1px rgba(0,0,0,.45)`
/** Above this place there is no room for the label over the box. */
const MIN_TOP = 30

let box: HTMLElement | undefined
let shown: Element | null = null

export const highlighted = (): Element | null => shown

export function highlight(section: Element): void {
  shown = section
  box ??= createBox()
  const { left, top, width, height } = section.getBoundingClientRect()
  Object.assign(box.style, {
    left: `${left - 2}px`,
    top: `${top - 2}px`,
    width: `${width + 4}px`,
    height: `${height + 4}px`,
    opacity: "1",
  })
  const chip = box.firstChild as HTMLElement
  chip.textContent = labelFor(section)
  Object.assign(
    chip.style,
    top < MIN_TOP
      ? { top: "", bottom: "-24px", borderRadius: "0 8px 8px 8px" }
      : { top: "-23px", bottom: "", borderRadius: "8px 8px 8px 0" },
  )
}

export function hideHighlight(): void {
  shown = null
  if (box) box.style.opacity = "0"
}

function createBox(): HTMLElement {
  const created = document.createElement("div")
  created.id = "__pmr_hl"
  created.dataset.pmr = "highlight"
  created.style.cssText = BOX
  const chip = document.createElement("div")
  chip.style.cssText = CHIP
  created.append(chip)
  keepInPage(created, hideHighlight)
  return created
}
