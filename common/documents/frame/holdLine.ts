import { coalesced } from "./coalesced.ts"

const NOTED_MS = 100
/** Where people read, in parts of the height that they see. */
const READING_HEIGHT = 1 / 3
/** One of these places is no gap between paragraphs. */
const NEAR_PX = [0, 12, 24, 36]

interface Line {
  readonly scroller: Element
  readonly element: Element
  /** How much of the element lies above the line. */
  readonly part: number
  readonly y: number
}

let scroller: Element | null = null
let line: Line | null = null
let width = 0

const noteSoon = coalesced(NOTED_MS, () => {
  // In a new width what was read has moved, until that is put right.
  if (window.innerWidth === width) line = scroller && lineIn(scroller)
})

/** The reader moves to another place in the page, or in a part of it. */
export function noteLine({ target }: Event): void {
  scroller = target instanceof Element ? target : document.scrollingElement
  width = window.innerWidth
  noteSoon()
}

/** In a page of another width the texts have other heights. What is being read stays where it is. */
export function holdLine(): void {
  if (window.innerWidth === width) return
  width = window.innerWidth
  if (!line?.element.isConnected) return void noteSoon()
  const { top, height } = line.element.getBoundingClientRect()
  line.scroller.scrollBy({ top: top + height * line.part - line.y, behavior: "instant" })
}

/** None at the beginning, which stays in sight by itself. */
function lineIn(scroller: Element): Line | null {
  if (scroller.scrollTop <= 0) return null
  const isPage = scroller === document.scrollingElement
  const seen = isPage ? new DOMRect(0, 0, window.innerWidth, window.innerHeight) : scroller.getBoundingClientRect()
  const lines = NEAR_PX.flatMap((below) => {
    const y = seen.top + seen.height * READING_HEIGHT + below
    const element = document.elementFromPoint(seen.left + seen.width / 2, y)
    const { top = 0, height = 0 } = element?.getBoundingClientRect() ?? {}
    return element && height > 0 && scroller.contains(element)
      ? { scroller, element, part: (y - top) / height, y, height }
      : []
  })
  return lines.toSorted((a, b) => a.height - b.height)[0] ?? null
}
