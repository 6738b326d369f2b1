/**
 * A document reaches nothing else, so a link or a form that leads away from it would only leave an error page in its
 * place. Those that the document handles itself work as ever.
 */
export function keepDocument(): void {
  window.addEventListener("click", (event) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (link && /^https?:/i.test(link.href) && pageOf(link.href) !== pageOf(location.href)) event.preventDefault()
  })
  window.addEventListener("submit", (event) => {
    const { target, submitter } = event
    const method = submitter?.getAttribute("formmethod") ?? (target as HTMLFormElement).method
    if (method !== "dialog") event.preventDefault()
  })
}

const pageOf = (address: string) => address.replace(/#.*/s, "")
