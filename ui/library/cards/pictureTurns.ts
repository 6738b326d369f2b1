/** The host draws one picture at a time. A second order lies ready, so that it need not wait for the next. */
const ORDERS = 2

interface Waiting {
  readonly card: Element
  readonly begin: () => void
}

const waiting: Waiting[] = []
let running = 0

/** Orders a card's picture when its turn has come: the cards that can be seen go first, whoever scrolled past others. */
export async function inPictureTurn<Result>(card: Element, order: () => Promise<Result>): Promise<Result> {
  if (running < ORDERS) running++
  else await new Promise<void>((begin) => waiting.push({ card, begin }))
  try {
    return await order()
  } finally {
    const next = waiting[nearestToView(waiting.map(({ card: one }) => one.getBoundingClientRect()))]
    if (next) {
      waiting.splice(waiting.indexOf(next), 1)
      next.begin()
    } else running--
  }
}

/** Of cards that are equally near, the first. */
function nearestToView(places: readonly Pick<DOMRect, "top" | "bottom">[]): number {
  const distances = places.map(({ top, bottom }) => Math.max(0, -bottom, top - window.innerHeight))
  return distances.indexOf(Math.min(...distances))
}
