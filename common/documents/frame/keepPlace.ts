import { coalesced } from "./coalesced.ts"
import { holdLine, noteLine } from "./holdLine.ts"
import { keepListening } from "./keepListening.ts"
import { keepScrolledByKeys } from "./scrolledByKeys.ts"

const REPORT_MS = 200
const RETRY_MS = 60
const MAX_TRIES = 30
const QUIET_AFTER_MS = 250

let restoring = 0
/** Parts of the page that scroll by themselves. */
const scrolled = new Set<Element>()

const pageTop = () => window.scrollY || (document.scrollingElement ?? document.documentElement).scrollTop || 0

/**
 * The page tells its viewer where the reader is, and goes there when it is asked to: a page that has changed is loaded
 * anew.
 */
export function keepPlace(): void {
  if ("__pmrPlace" in window) return
  Object.assign(window, { __pmrPlace: true })
  keepScrolledByKeys()
  keepListening(() => {
    window.addEventListener("scroll", note, { capture: true, passive: true })
    window.addEventListener("hashchange", note)
    window.addEventListener("message", hear)
    window.addEventListener("scroll", noteLine, { capture: true, passive: true })
    window.addEventListener("resize", holdLine)
  })
}

const report = coalesced(REPORT_MS, () => {
  if (restoring > 0) return
  const parts = [...scrolled].filter((part) => part.isConnected).map((part) => [placeOf(part), part.scrollTop])
  const place = { y: pageTop(), parts: Object.fromEntries(parts), hash: location.hash }
  window.parent.postMessage({ pmr: "inspect", type: "scroll", ...place }, "*")
})

function note({ target }: Event): void {
  if (target instanceof Element) scrolled.add(target)
  // Not the places that a restore passes through.
  if (restoring === 0) report()
}

function hear({ source, data }: MessageEvent): void {
  if (source !== window.parent || data?.pmr !== "inspect" || data.type !== "scrollTo") return
  const parts = Object.entries<number>(data.parts ?? {})
  // Tabs and slides go by it.
  if (data.hash) location.hash = data.hash
  if (data.hash || data.y > 0 || parts.length > 0) restore(Number(data.y) || 0, parts)
}

/** The page may still be growing, or on its way to its tab, so it is tried again until it stays at the place. */
function restore(y: number, parts: readonly [place: string, top: number][]): void {
  restoring++
  const tryIt = (tries: number) => {
    window.scrollTo({ top: y, behavior: "instant" })
    const reached = parts.map(([place, top]) => {
      const part = document.querySelector(place)
      part?.scrollTo({ top, behavior: "instant" })
      return part !== null && Math.abs(part.scrollTop - top) <= 2
    })
    const isThere = tries > 1 && Math.abs(pageTop() - y) <= 2 && reached.every(Boolean)
    if (!isThere && tries < MAX_TRIES) setTimeout(tryIt, RETRY_MS, tries + 1)
    else setTimeout(() => restoring--, QUIET_AFTER_MS)
  }
  tryIt(1)
}

/** Names of classes change with every new version, so it goes by the order of the elements. */
function placeOf(element: Element): string {
  const parent = element.parentElement
  return parent ? `${placeOf(parent)} > :nth-child(${[...parent.children].indexOf(element) + 1})` : ":root"
}
