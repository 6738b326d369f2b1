import { coalesced } from "./coalesced.ts"

const REPORT_MS = 200
const RETRY_MS = 60
const MAX_TRIES = 30
const QUIET_AFTER_MS = 250

let restoring = 0

const place = () => window.scrollY || (document.scrollingElement ?? document.documentElement).scrollTop || 0

/** Tells where the reader is, but not the places that a restore passes through. */
export function scrollReporter(report: (y: number) => void): () => void {
  const reportSoon = coalesced(REPORT_MS, () => {
    if (restoring === 0) report(place())
  })
  return () => {
    if (restoring === 0) reportSoon()
  }
}

/** The page may still be growing, so it is tried again until the place can be reached. */
export function restoreScroll(y: number): void {
  restoring++
  const tryIt = (tries: number) => {
    window.scrollTo(0, y)
    if (Math.abs(place() - y) > 2 && tries < MAX_TRIES) setTimeout(tryIt, RETRY_MS, tries + 1)
    else setTimeout(() => restoring--, QUIET_AFTER_MS)
  }
  tryIt(1)
}
