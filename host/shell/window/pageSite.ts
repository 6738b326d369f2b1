import type { Protocol } from "devtools-protocol"
import { PAGE_ORIGIN } from "../address.ts"
import { fromProtocolBytes } from "../protocol/connection.ts"
import { fetchFromDevelopmentServer, readPageFile } from "../requests/pageFiles.ts"
import type { CrashClient, SchemeAnswer } from "../shell.ts"
import type { MainPage } from "./mainPage.ts"
import { readWebAppFile } from "./webApp.ts"

export interface PageSiteOptions {
  readonly pageFolder: string
  readonly development: boolean
  readonly crash: CrashClient
}

export type PageSite = ReturnType<typeof createPageSite>

/** Everything on the page's own origin: its files, and what page and host exchange by requests. */
export function createPageSite({ pageFolder, development, crash }: PageSiteOptions) {
  const readPage = ({ url, headers }: Protocol.Network.Request) =>
    development ? fetchFromDevelopmentServer(url, headers.Accept) : readPageFile(pageFolder, url)

  return {
    /** `asker` is the main page when the request comes from it, not from a frame or another window. */
    async answer(request: Protocol.Network.Request, icon: string, asker: MainPage | null): Promise<SchemeAnswer> {
      if (asker && request.url === `${PAGE_ORIGIN}/crash`) {
        crash.fromPage(readPostedText(request))
        return { status: 200 }
      }
      const piece = asker?.link?.takePiece(request.url)
      if (piece) return { status: 200, headers: { "Content-Type": "application/octet-stream" }, body: piece }
      return readWebAppFile(request.url, icon) ?? readPage(request)
    },
  }
}

function readPostedText({ postDataEntries = [], postData = "" }: Protocol.Network.Request): string {
  const pieces = postDataEntries.flatMap(({ bytes }) => (bytes === undefined ? [] : [fromProtocolBytes(bytes)]))
  return pieces.length > 0 ? Buffer.concat(pieces).toString() : postData
}
