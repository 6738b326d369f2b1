import type { RefObject } from "react"
import { messageOf } from "../../../common/failure.ts"
import { type JsonRecord, recordOf } from "../../../common/json.ts"
import { useFrameMessages } from "./useFrameMessages.ts"

/**
 * Does what a document asks for through its object `pmr`. A throw is one sentence, which the document can show as it is.
 * `onAsk` hears that the reader has to agree first.
 */
export type FrameAnswer = (op: string, args: JsonRecord, onAsk: () => void) => Promise<unknown>

/** Everywhere else a document hears at once that it cannot do more than show itself. */
export const onlyInLibrary: FrameAnswer = async (op) => {
  if (op === "ready") return { available: false, appId: null, collections: [], connectors: [], canWrite: false }
  throw new Error("This works in the Library. Press “Open in Library” to go on there.")
}

/** Answers the calls of the document in the frame, and nobody else's. */
export function useFrameCalls(frame: RefObject<HTMLIFrameElement | null>, answer: FrameAnswer): void {
  useFrameMessages(frame, (data) => {
    const { pmr, id, op, args } = recordOf(data)
    const asker = frame.current?.contentWindow
    if (!asker || pmr !== "app" || typeof id !== "string" || typeof op !== "string") return
    const say = (message: object) => asker.postMessage({ id, ...message }, "*")
    answer(op, recordOf(args), () => say({ pmr: "app-asks" })).then(
      (data) => say({ pmr: "app-result", ok: true, data }),
      (error) => say({ pmr: "app-result", ok: false, error: messageOf(error) || "That did not work." }),
    )
  })
}
