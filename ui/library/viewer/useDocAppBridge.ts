import { type RefObject, useEffect } from "react"
import { messageOf } from "../../../common/failure.ts"
import { recordOf } from "../../../common/json.ts"
import { appForLocalDoc, type DocumentApp, runDocAppOperation } from "./docAppOperation.ts"
import { documentKeys } from "./documentKeys.ts"
import type { DocumentConsent } from "./useDocumentConsent.tsx"

/** Answers what the document in the frame asks of its viewer. Nobody else gets an answer. */
export function useDocAppBridge(
  frame: RefObject<HTMLIFrameElement | null>,
  docId: string,
  consent: DocumentConsent,
): void {
  useEffect(() => {
    let isGone = false
    let app: Promise<DocumentApp | null> | undefined

    const answer = async ({ source, data }: MessageEvent) => {
      const { pmr, id, op, args } = recordOf(data)
      const asker = frame.current?.contentWindow
      if (!asker || source !== asker || pmr !== "app" || typeof id !== "string" || typeof op !== "string") return
      app ??= appForLocalDoc(docId)
      const keys = documentKeys(docId, consent, () => asker.postMessage({ pmr: "app-asks", id }, "*"))
      const result = await runDocAppOperation(await app, op, recordOf(args), keys).then(
        (value) => ({ ok: true, data: value }),
        (error) => ({ ok: false, error: messageOf(error) || "That did not work." }),
      )
      if (!isGone) asker.postMessage({ pmr: "app-result", id, ...result }, "*")
    }
    const hear = (event: MessageEvent) => void answer(event)
    window.addEventListener("message", hear)
    return () => {
      isGone = true
      window.removeEventListener("message", hear)
    }
  }, [frame, docId, consent])
}
