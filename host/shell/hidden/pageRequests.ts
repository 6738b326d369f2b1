import type { Protocol } from "devtools-protocol"
import type { Connection, Session } from "../protocol/connection.ts"
import { prepareFrames } from "../protocol/frames.ts"
import { fulfillRequest, refuseRequest } from "../requests/answerRequest.ts"
import type { SchemeRegistry } from "../requests/schemes.ts"

const INNER_ADDRESS = /^(about|blob|data):/i
const EVERYTHING = { patterns: [{ urlPattern: "*" }], handleAuthRequests: true }

/**
 * Judges every request of all web pages, their frames and workers. `isOwnMove` tells a page that leaves by itself from
 * one that was sent there: the first just stays where it is, the load of the second fails.
 */
export async function judgeWebRequests(
  browser: Session,
  allow: (request: Protocol.Fetch.RequestPausedEvent) => boolean,
  isOwnMove: (frameId: string) => boolean,
): Promise<void> {
  browser.on("Fetch.requestPaused", (event) => {
    const { requestId, request, resourceType, frameId } = event
    const isAnswer = event.responseStatusCode !== undefined || event.responseErrorReason !== undefined
    const passes = isAnswer ? !redirectsOffTheWeb(event) : INNER_ADDRESS.test(request.url) || allow(event)
    if (passes) browser.tell("Fetch.continueRequest", { requestId })
    else
      refuseRequest(
        browser,
        requestId,
        resourceType === "Document" && isOwnMove(frameId) ? "Aborted" : "BlockedByClient",
      )
  })
  browser.on("Fetch.authRequired", ({ requestId }) => {
    browser.tell("Fetch.continueWithAuth", { requestId, authChallengeResponse: { response: "CancelAuth" } })
  })
  const answers = { resourceType: "Document", requestStage: "Response" } as const
  await browser.send("Fetch.enable", { ...EVERYTHING, patterns: [...EVERYTHING.patterns, answers] })
}

/** Such a hop is no request any more, so it is judged by the answer that names it. */
function redirectsOffTheWeb({
  request,
  responseStatusCode = 0,
  responseHeaders = [],
}: Protocol.Fetch.RequestPausedEvent): boolean {
  const target = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value
  if (Math.floor(responseStatusCode / 100) !== 3 || !target || !URL.canParse(target, request.url)) return false
  return !/^https?:$/.test(new URL(target, request.url).protocol)
}

/** Gives a document what the private schemes answer, and nothing else. It stays where it was sent. */
export function answerDocumentRequests(
  connection: Connection,
  page: Session,
  schemes: SchemeRegistry,
  leaves: (frameId: string, url: string) => boolean,
): void {
  async function answer(session: Session, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = event
    // A page stays when there is no content to go to. A refusal would be printed as an error of the document, whose
    // icon the browser asks for by itself.
    const isLeaving = resourceType === "Document" && leaves(frameId, request.url)
    if (isLeaving || request.url.endsWith("/favicon.ico")) return fulfillRequest(session, requestId, { status: 204 })
    if (INNER_ADDRESS.test(request.url)) return session.tell("Fetch.continueRequest", { requestId })
    const found = await schemes.answer(request)
    if (found) await fulfillRequest(session, requestId, found)
    else refuseRequest(session, requestId, "BlockedByClient")
  }
  function answerAll(session: Session): void {
    session.on("Fetch.requestPaused", (event) => {
      answer(session, event).catch(() => refuseRequest(session, event.requestId, "Failed"))
    })
    session.tell("Fetch.enable", EVERYTHING)
  }
  answerAll(page)
  prepareFrames(connection, page, answerAll)
}
