/// <reference lib="dom" />
/// <reference lib="dom.iterable" />
// These functions run in the application's page. Their text is sent there, so each must stand alone.

export type Found = { readonly x: number; readonly y: number } | { readonly missing: string }

/**
 * The middle of what a person would press, point at or see: an element by its CSS selector, or the smallest visible one
 * that carries this text or name. `missing` says what is wrong with it yet.
 */
export async function findOnScreen(target: string, purpose: "press" | "point" | "see"): Promise<Found> {
  const isSelector = /^[#.[]|^[a-z][\w-]*[#.[:>]|^(textarea|input|iframe|canvas|video|body)$/.test(target)
  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect()
    // What is closing still shows for a moment, which a look can miss, and takes nothing any more.
    if (width <= 0 || height <= 0 || element.closest("[inert]")) return false
    return element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
  }
  const element = isSelector ? [...document.querySelectorAll(target)].find(isVisible) : byText()
  if (!element) return { missing: "nothing on the screen fits" }

  if (purpose === "see") return { x: 0, y: 0 }
  const isOff = element.closest("[aria-disabled=true], :disabled") !== null
  if (purpose === "press" && isOff) return { missing: "it takes no press yet" }
  const isCutOff = scrollAsPeopleCan(element)
  const nextFrame = () => new Promise<number>(requestAnimationFrame)
  const start = await nextFrame()
  const before = element.getBoundingClientRect()
  // A busy machine draws several frames of one and the same moment, and nothing moves between those.
  for (let now = start; now - start < 10; ) now = await nextFrame()
  const { left, top, width, height } = element.getBoundingClientRect()
  // The last fractions of a pixel take some animations longer than all the rest, and nobody sees them.
  const moved = Math.max(...[before.left - left, before.top - top, before.width - width].map(Math.abs))
  if (moved > 0.5) return { missing: "it is still moving" }
  const x = Math.min(Math.max(left + width / 2, 0), innerWidth - 1)
  const y = Math.min(Math.max(top + height / 2, 0), innerHeight - 1)
  const hit = document.elementFromPoint(x, y)
  const isOutside = left >= innerWidth || top >= innerHeight || left + width <= 0 || top + height <= 0
  if (isOutside || (isCutOff && !element.contains(hit))) return { missing: "it lies where nobody can scroll to" }
  const notice = hit?.closest(".toasts > .toast")
  if (notice && !notice.contains(element)) {
    // Nobody sits in front of it until it goes.
    notice.querySelector<HTMLElement>("[title=Dismiss]")?.click()
    return { missing: "it lies under a notice" }
  }
  if (!hit || !(element.contains(hit) || hit.contains(element))) {
    return { missing: `it lies under ${hit?.outerHTML.slice(0, 200) ?? "nothing"}` }
  }
  if (purpose === "press") awaitPress(hit, element)
  return { x, y }

  /** What lies there now may have moved away by then. Such a press does nothing but to say so in `__hasMissed`. */
  function awaitPress(...wanted: readonly Element[]): void {
    const page = window as { __press?: AbortController; __hasMissed?: boolean }
    page.__press?.abort()
    const press = new AbortController()
    Object.assign(page, { __press: press, __hasMissed: false })
    const meet = (event: Event) => {
      if (event.type === "pointerdown" && wanted.some((one) => one.contains(event.target as Node))) return press.abort()
      page.__hasMissed = true
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "contextmenu"]) {
      addEventListener(type, meet, { capture: true, signal: press.signal })
    }
  }

  /** A script can also scroll what hides its overflow. That is taken back, and the answer says whether it was needed. */
  function scrollAsPeopleCan(wanted: Element): boolean {
    const held: (readonly [box: Element, side: "scrollLeft" | "scrollTop", place: number])[] = []
    for (let box = wanted.parentElement; box; box = box.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(box)
      if (!/auto|scroll/.test(overflowX)) held.push([box, "scrollLeft", box.scrollLeft])
      if (!/auto|scroll/.test(overflowY)) held.push([box, "scrollTop", box.scrollTop])
    }
    wanted.scrollIntoView({ block: "nearest", inline: "nearest" })
    const moved = held.filter(([box, side, place]) => box[side] !== place)
    for (const [box, side, place] of moved) box[side] = place
    return moved.length > 0
  }

  function byText(): Element | undefined {
    const wanted = target.trim().toLowerCase()
    const plain = (name: string | null) => name?.replace(/\s+/g, " ").trim().toLowerCase() ?? ""
    const elements = [...document.body.querySelectorAll("*")]
    const find = (isWanted: (name: string) => boolean) => {
      const worded = new Set(elements.filter((element) => isWanted(plain(element.textContent))))
      // What has not faded in yet gives its words to everything around it.
      const unseen = [...worded].filter((element) => !isVisible(element))
      const fitting = elements.filter(
        (element) =>
          ["aria-label", "title", "placeholder"].some((label) => isWanted(plain(element.getAttribute(label)))) ||
          (worded.has(element) && !unseen.some((hidden) => element.contains(hidden))),
      )
      // The last one in the document that holds no other fitting one: dialogs and menus come after what they cover.
      return fitting
        .filter(isVisible)
        .findLast((element, _, seen) => !seen.some((other) => other !== element && element.contains(other)))
    }
    return find((name) => name === wanted) ?? find((name) => name.includes(wanted))
  }
}

/** The controls and paragraphs of which a part lies behind an edge that nobody can scroll past, each by its name. */
export function findCutOff(): string[] {
  const SLACK_PX = 2
  const isCut = (element: Element, [from, to, overflow]: readonly ["left" | "top", "right" | "bottom", string]) => {
    let inner = element.getBoundingClientRect()
    const sticksOutOf = (outer: DOMRect) => inner[from] < outer[from] - SLACK_PX || inner[to] > outer[to] + SLACK_PX
    for (let at = element; at.parentElement && getComputedStyle(at).position !== "fixed"; at = at.parentElement) {
      const kind = getComputedStyle(at.parentElement).getPropertyValue(overflow)
      const outer = at.parentElement.getBoundingClientRect()
      if (/auto|scroll/.test(kind)) inner = outer
      else if (kind !== "visible" && sticksOutOf(outer)) return true
    }
    return sticksOutOf(new DOMRect(0, 0, innerWidth, innerHeight))
  }
  // Drawings are pushed around by hand.
  const exempt = "[inert], .unseen, .fork-drawing, .graph, .xterm"
  return [...document.querySelectorAll("button, input, textarea, p, pre, table, h1, h2, h3")]
    .filter((element) => element.checkVisibility({ visibilityProperty: true }) && !element.closest(exempt))
    .filter((one) => isCut(one, ["left", "right", "overflow-x"]) || isCut(one, ["top", "bottom", "overflow-y"]))
    .map((one) => `${one.localName}: ${(one.ariaLabel || one.textContent || one.outerHTML).trim().slice(0, 60)}`)
}

/** Settles when a new screen has faded in; what moves for ever is not waited for. */
export async function atRest(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, 400))
  const ends = document.getAnimations().filter((one) => Number(one.effect?.getComputedTiming().endTime) < 2_000)
  await Promise.all(ends.map((one) => one.finished.catch(() => {})))
}

/** Keeps what goes wrong in the page for the report of a failing test. */
export function collectErrors(): void {
  if ("__pageErrors" in window) return
  const errors: string[] = []
  const describe = (reason: unknown) => (reason instanceof Error ? (reason.stack ?? reason.message) : String(reason))
  addEventListener("error", (event) => errors.push(describe(event.error ?? event.message)))
  addEventListener("unhandledrejection", (event) => errors.push(describe(event.reason)))
  const consoleError = console.error
  console.error = (...values) => {
    errors.push(values.map(describe).join(" "))
    consoleError(...values)
  }
  Object.assign(window, { __pageErrors: errors })
}
