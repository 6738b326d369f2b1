import { globals } from "./elements.ts"
import type { BrowserMark, Overlay, OverlayCall, PageAnswer } from "./requests.ts"

const OVERLAY_ID = "pmr-agent-overlay"
const STATE_TEXTS = {
  agent: "Pelmora is using this page — click here to take over",
  user: "You have control — click outside this window to hand it back",
}
const INPUT_KINDS = { mousedown: "mouse", keydown: "key", wheel: "wheel", touchstart: "touch" }

/**
 * A layer over the page that shows marks and what the agent does. It takes no input, and the page cannot reach into it.
 * A second call changes nothing.
 */
export function addOverlay(): PageAnswer {
  if (globals.__pmrOverlay) return { ok: true, existing: true }
  const host = document.createElement("div")
  host.id = OVERLAY_ID
  host.setAttribute("aria-hidden", "true")
  host.style.cssText =
    "all: initial; position: fixed; top: 0; left: 0; width: 0; height: 0; z-index: 2147483647; pointer-events: none; display: block"
  const root = host.attachShadow({ mode: "closed" })
  const style = new CSSStyleSheet() // a style element could be forbidden by the page
  style.replaceSync(STYLE)
  root.adoptedStyleSheets = [style]
  const marks = part("marks")
  const ring = part("ring")
  const cursor = part("cursor")
  const pill = part("pill")
  cursor.append(arrow())
  root.append(marks, ring, cursor, pill)

  const say = (text: string) => pill.replaceChildren(document.createElement("i"), text)
  say("Pelmora is using this page")
  watchPerson()

  const overlay: Overlay = {
    moveTo(x, y) {
      cursor.style.translate = `${x - 3}px ${y - 2}px`
      ring.style.translate = `${x}px ${y}px`
    },
    pulse() {
      ring.classList.remove("pulse")
      void ring.offsetWidth // begins the animation anew
      ring.classList.add("pulse")
    },
    setState(state, text) {
      pill.classList.toggle("user", state === "user")
      say(text || STATE_TEXTS[state])
    },
    setVisible(on) {
      host.style.display = on ? "block" : "none"
    },
    setChrome(on) {
      for (const part of [cursor, ring, pill]) part.style.display = on ? "" : "none"
    },
    mark(items) {
      marks.replaceChildren(...items.map(box))
    },
    unmark() {
      marks.replaceChildren()
    },
  }
  Object.defineProperty(globals, "__pmrOverlay", { value: overlay, configurable: true, writable: true })
  ;(document.documentElement ?? document.body).append(host)
  return { ok: true }
}

export function overlayCall({ name, args }: OverlayCall): PageAnswer {
  const overlay = globals.__pmrOverlay
  if (!overlay) return { ok: false, missing: true }
  ;(overlay[name] as (...values: readonly unknown[]) => void)(...args)
  return { ok: true }
}

export function agentInputScript(ms: number | undefined): PageAnswer {
  globals.__pmrAgentUntil = performance.now() + Math.max(50, ms || 400)
  return { ok: true }
}

export function lastUserInput(): PageAnswer {
  const { __pmrUser: user } = globals
  return { ok: true, at: user?.at ?? 0, kind: user?.kind ?? "", ...(!user && { noOverlay: true }) }
}

function watchPerson(): void {
  globals.__pmrUser = { at: 0, kind: "" }
  for (const [name, kind] of Object.entries(INPUT_KINDS)) {
    addEventListener(
      name,
      ({ isTrusted }) => {
        if (!isTrusted || performance.now() < (globals.__pmrAgentUntil ?? 0)) return
        globals.__pmrUser = { at: Date.now(), kind }
      },
      { capture: true, passive: true },
    )
  }
}

function part(name: string): HTMLElement {
  const element = document.createElement("div")
  element.className = name
  return element
}

function box({ n, x, y, w, h }: BrowserMark): HTMLElement {
  const outline = document.createElement("div")
  outline.style.cssText = `left: ${x - w / 2}px; top: ${y - h / 2}px; width: ${w}px; height: ${h}px`
  const badge = document.createElement("b")
  badge.textContent = String(n)
  outline.append(badge)
  return outline
}

const SVG = "http://www.w3.org/2000/svg"

// Built piece by piece, since pages may forbid markup from text.
function arrow(): SVGElement {
  const picture = document.createElementNS(SVG, "svg")
  picture.setAttribute("viewBox", "0 0 22 30")
  const shape = document.createElementNS(SVG, "path")
  shape.setAttribute("d", "M3 2v20l5-4.5 3.5 8 3.5-1.5-3.5-8H19z")
  picture.append(shape)
  return picture
}

const STYLE = `
div, svg { display: block; box-sizing: border-box; pointer-events: none }
.cursor { position: fixed; left: 0; top: 0; width: 22px; height: 30px; translate: -40px -40px; transition: translate 0.18s ease; filter: drop-shadow(0 1px 2px #0008) }
.cursor svg { width: 22px; height: 30px }
.cursor path { fill: #16181f; stroke: #fff; stroke-width: 1.5 }
.ring { position: fixed; left: -17px; top: -17px; width: 34px; height: 34px; border: 2px solid #7AA2F7; border-radius: 50%; opacity: 0; translate: -40px -40px }
.ring.pulse { animation: pulse 0.45s ease-out }
@keyframes pulse { from { scale: 0.35; opacity: 0.9 } to { scale: 1.25; opacity: 0 } }
.pill { position: fixed; top: 10px; left: 50vw; translate: -50%; padding: 6px 14px; border-radius: 99px; background: #16181fe0; color: #fff; font: 12.5px/18px system-ui, sans-serif; white-space: nowrap }
.pill i { display: inline-block; width: 7px; height: 7px; margin-right: 8px; border-radius: 50%; background: #7AA2F7; animation: glow 2s infinite }
.pill.user i { background: #9ECE6A; animation: none }
@keyframes glow { 50% { box-shadow: 0 0 8px 2px #7AA2F7 } }
.marks > div { position: fixed; border: 1.5px solid #D24C7A }
.marks b { position: absolute; left: -2px; top: 0; translate: 0 -100%; display: block; padding: 0 3px; background: #D24C7A; color: #fff; font: bold 11px/14px system-ui, sans-serif }
`
