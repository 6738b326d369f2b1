import { afterPage } from "./afterPage.ts"

/**
 * Sends web addresses to the system's browser before a window for them can appear. The host refuses what gets past
 * this, such as a form that is sent elsewhere.
 */
export function sendLinksOutside(openOutside: (address: string) => void): void {
  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button === 2 || !link) return
    // An address such as "http://" would leave the window on an empty page.
    if (link.href && !URL.canParse(link.href)) event.preventDefault()
    if (!isOutside(link.href)) return
    event.preventDefault()
    openOutside(link.href)
  }
  afterPage("click", followLink)
  afterPage("auxclick", followLink)

  // The page's address book of windows is empty: whatever it opens lies outside.
  window.open = (address) => {
    const url = address === undefined ? "" : new URL(address, location.href).href
    if (isOutside(url)) openOutside(url)
    return null
  }
}

const isOutside = (address: string) =>
  /^https?:/i.test(address) && URL.canParse(address) && new URL(address).origin !== location.origin
