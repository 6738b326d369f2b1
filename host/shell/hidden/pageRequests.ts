import type { Protocol } from "devtools-protocol"
import type { Connection, Session } from "../protocol/connection.ts"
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
  allow: (url: string) => boolean,
  isOwnMove: (frameId: string) => boolean,
): Promise<void> {
  browser.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }) => {
    if (INNER_ADDRESS.test(request.url) || allow(request.url)) browser.tell("Fetch.continueRequest", { requestId })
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
  await browser.send("Fetch.enable", EVERYTHING)
}

/** Gives a document what the private schemes answer, and nothing else. Some of its frames are targets of their own. */
export function answerDocumentRequests(connection: Connection, session: Session, schemes: SchemeRegistry): void {
  async function answer({ requestId, request }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (INNER_ADDRESS.test(request.url)) return session.tell("Fetch.continueRequest", { requestId })
    const found = await schemes.answer(request)
    if (found) await fulfillRequest(session, requestId, found)
    else refuseRequest(session, requestId, "BlockedByClient")
  }
  session.on("Fetch.requestPaused", (event) => {
    answer(event).catch(() => refuseRequest(session, event.requestId, "Failed"))
  })
  session.on("Target.attachedToTarget", ({ sessionId }) => {
    const frame = connection.session(sessionId)
    answerDocumentRequests(connection, frame, schemes)
    frame.tell("Runtime.runIfWaitingForDebugger")
  })
  session.tell("Fetch.enable", EVERYTHING)
  session.tell("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "iframe" }],
  })
}
