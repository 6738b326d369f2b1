import { existsSync, readFileSync } from "node:fs"
import { PAGE_ORIGIN } from "../address.ts"
import type { Session } from "../protocol/connection.ts"
import type { SchemeAnswer } from "../shell.ts"

/** The browser loads this address out of sight, so it must not be the page itself. */
const INSTALL_PAGE = `${PAGE_ORIGIN}/shell/install.html`
const MANIFEST_ID = `${PAGE_ORIGIN}/`

/** The same in every version: the browser asks the user about a changed name or icon. */
const MANIFEST = {
  id: "/",
  name: "Pelmora",
  start_url: "/",
  scope: "/",
  display: "standalone",
  display_override: ["window-controls-overlay"],
  theme_color: "#0B0C10",
  background_color: "#0B0C10",
  icons: [{ src: "/shell/icon.png", sizes: "192x192", type: "image/png" }],
}

/** The files by which the browser knows the page as an application with a window of its own. */
export function readWebAppFile(address: string, icon: string): SchemeAnswer | null {
  switch (address) {
    case INSTALL_PAGE:
      return answer("text/html", `<link rel="manifest" href="/shell/manifest.json">`)
    case `${PAGE_ORIGIN}/shell/manifest.json`:
      return answer("application/manifest+json", JSON.stringify(MANIFEST))
    case `${PAGE_ORIGIN}/shell/icon.png`:
      return existsSync(icon) ? answer("image/png", readFileSync(icon)) : { status: 404 }
    default:
      return null
  }
}

/** Of this address the browser makes a document that nobody sees. */
export const isInstallPage = (address: string): boolean => address === INSTALL_PAGE

const answer = (type: string, body: string | Uint8Array): SchemeAnswer => ({
  status: 200,
  headers: { "Content-Type": type },
  body,
})

/** Opens the window. False: the application is not installed in this browser. */
export function launchWebApp(browser: Session): Promise<boolean> {
  return hasWorked(browser.send("PWA.launch", { manifestId: MANIFEST_ID }))
}

/** False: this browser knows no web apps, or its owner does not allow any. */
export async function installWebApp(browser: Session): Promise<boolean> {
  const manifestId = MANIFEST_ID
  if (!(await hasWorked(browser.send("PWA.install", { manifestId, installUrlOrBundleUrl: INSTALL_PAGE })))) return false
  return hasWorked(browser.send("PWA.changeAppUserSettings", { manifestId, displayMode: "standalone" }))
}

async function hasWorked(command: Promise<unknown>): Promise<boolean> {
  try {
    await command
    return true
  } catch {
    return false
  }
}
