const CENTRING = ["justify-content", "justify-items", "align-items"]

/**
 * What a page centres and its place is too narrow for would begin left of the edge, where nobody can scroll. It begins
 * at the edge instead. Where there is room nothing changes.
 */
export function keepStartReachable(): void {
  window.addEventListener("load", () => {
    for (const box of [document.body, ...document.body.children]) {
      if (!(box instanceof HTMLElement)) continue
      const style = getComputedStyle(box)
      const written = box.getAttribute("style")
      for (const property of CENTRING)
        if (style.getPropertyValue(property) === "center") {
          box.style.setProperty(property, "safe center")
          Object.assign(box, { pmrWrittenStyle: written } satisfies Restyled)
        }
    }
  })
}

/** A box that was changed here, and the style that it has in the document's file. Other scripts see it too. */
interface Restyled {
  readonly pmrWrittenStyle?: string | null
}

/** The markup of a section as an editor of the file can find it. */
export function writtenMarkup(section: Element & Restyled): string {
  const { pmrWrittenStyle: written } = section
  if (written === undefined) return section.outerHTML
  const copy = section.cloneNode(true) as Element
  if (written === null) copy.removeAttribute("style")
  else copy.setAttribute("style", written)
  return copy.outerHTML
}
