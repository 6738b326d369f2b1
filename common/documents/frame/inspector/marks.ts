import type { InspectMark } from "../../inspectMessages.ts"
import { coalesced } from "../coalesced.ts"
import { accent, glide, tint } from "./colors.ts"
import { keepInPage } from "./keepInPage.ts"

const CSS = `
.__pmr_mark { position: fixed; box-sizing: border-box; pointer-events: none; border-radius: 8px }
.__pmr_mark_chip { position: absolute; left: -1px; top: -20px; max-width: 60vw; padding: 1px 7px; overflow: hidden;
  border-radius: 6px 6px 6px 0; color: #fff; font: 600 11px/16px system-ui, sans-serif; white-space: nowrap;
  text-overflow: ellipsis; text-shadow: 0 1px 1px rgba(0,0,0,.45) }
@keyframes __pmr_mark_fade { 0%, 30% { opacity: 1 } 100% { opacity: 0 } }`
const LAYER = "position: fixed; inset: 0; z-index: 2147483645; pointer-events: none"
const PLACE_AFTER_MS = 16

let layer: HTMLElement | undefined
let marks: { readonly item: InspectMark; readonly box: HTMLElement; targets: readonly Element[] }[] = []

export function renderMarks(items: readonly InspectMark[]): void {
  layer ??= createLayer()
  marks = items.map((item) => ({ item, box: createBox(item), targets: markTargets(item) }))
  layer.replaceChildren(...marks.map(({ box }) => box))
  positionMarks()
}

/** After the document's content has changed. */
export function findMarksAgain(): void {
  for (const mark of marks) mark.targets = markTargets(mark.item)
  positionMarks()
}

/** On a timer, because a hidden document gets no animation frames. */
export const schedulePosition = coalesced(PLACE_AFTER_MS, positionMarks)

function positionMarks(): void {
  for (const { box, targets } of marks) {
    const found = targets.map((target) => target.getBoundingClientRect()).filter(({ width, height }) => width || height)
    box.style.display = found.length > 0 ? "" : "none"
    if (found.length === 0) continue
    const left = Math.min(...found.map((rect) => rect.left))
    const top = Math.min(...found.map((rect) => rect.top))
    const right = Math.max(...found.map((rect) => rect.right))
    const bottom = Math.max(...found.map((rect) => rect.bottom))
    Object.assign(box.style, {
      left: `${left - 4}px`,
      top: `${top - 3}px`,
      width: `${right - left + 8}px`,
      height: `${bottom - top + 6}px`,
    })
  }
}

function markTargets({ path, line0, line1 }: InspectMark): readonly Element[] {
  const named = path ? firstMatch(path) : null
  if (named) return [named]
  if (typeof line0 !== "number" || typeof line1 !== "number") return []
  const end = Math.max(line1, line0 + 1)
  return [...document.querySelectorAll<HTMLElement>("[data-pmr-line]")].filter((block) => {
    const [from = Number.NaN, to = Number.NaN] = (block.dataset.pmrLine ?? "").split("-").map(Number)
    return from < end && to > line0
  })
}

function firstMatch(path: string): Element | null {
  try {
    return document.querySelector(path)
  } catch {
    return null // class names are not escaped in paths
  }
}

function createBox({ kind, name, color = accent(), ttl, age }: InspectMark): HTMLElement {
  const box = document.createElement("div")
  box.className = "__pmr_mark"
  box.style.display = "none"
  box.style.border = kind === "hover" ? `1.5px dashed ${tint(color, 0.75)}` : `1.5px solid ${color}`
  box.style.background = tint(color, kind === "hover" ? 0.05 : 0.12)
  if (kind !== "hover" && kind !== "edit") box.style.boxShadow = `0 0 0 3px ${tint(color, 0.1)}`
  if (ttl) {
    const passed = Math.max(0, Number(age) || 0)
    box.style.animation = `__pmr_mark_fade ${ttl}ms ${glide} ${-passed}ms both`
  }
  if (name) {
    const chip = document.createElement("div")
    chip.className = "__pmr_mark_chip"
    chip.style.background = kind === "hover" ? tint(color, 0.8) : color
    chip.textContent = name
    box.append(chip)
  }
  return box
}

function createLayer(): HTMLElement {
  const style = document.createElement("style")
  style.dataset.pmr = "marks"
  style.textContent = CSS
  ;(document.head ?? document.documentElement).append(style)
  const created = document.createElement("div")
  created.id = "__pmr_marks"
  created.dataset.pmr = "marks"
  created.style.cssText = LAYER
  keepInPage(created, findMarksAgain)
  return created
}
