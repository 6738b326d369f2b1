import { captureException, init, makeFetchTransport, setUser as setReportUser } from "@sentry/browser"

/** The page may reach its own origin alone, so reports go there, and the host sends them on with its own settings. */
export function start(): void {
  init({
    dsn: "https://page@localhost/1",
    transport: (options) => makeFetchTransport({ ...options, url: new URL("/crash", location.href).href }),
    // Breadcrumbs would quote what the user has read and pressed.
    maxBreadcrumbs: 0,
  })
}

export function setUser(accountId: string | undefined): void {
  setReportUser(accountId ? { id: accountId } : null)
}

export function capture(error: unknown): void {
  captureException(error)
}
