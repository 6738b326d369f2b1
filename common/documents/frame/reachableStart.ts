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
      for (const property of CENTRING)
        if (style.getPropertyValue(property) === "center") box.style.setProperty(property, "safe center")
    }
  })
}
