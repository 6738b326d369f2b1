import { cancelMessage } from "../../common/bridge/buildBridge.ts"
import type { StreamEvent, StreamName } from "../../common/bridge.ts"
import { messageOf } from "../../common/failure.ts"
import type { StreamRun } from "../host.ts"
import type { BridgeHost, PageRef } from "../shell/shell.ts"

type Payload = Readonly<Record<string, unknown>>
type Run<Name extends StreamName> = (payload: Payload, stream: StreamRun<Name>) => Promise<void>

/** Answers each start message with events under its request id, of which exactly the last is a "done" or an "error". */
export function answerStream<Name extends StreamName>(bridge: BridgeHost, name: Name, run: Run<Name>): void {
  const aiAborters = new Map<string, AbortController>()

  bridge.listen(name, ([start], from) => {
    const { requestId, ...payload } = start as Payload & { requestId: string }
    const cancel = new AbortController()
    const stopWatching = from.onGone(() => cancel.abort())
    aiAborters.set(requestId, cancel)
    void runStream(requestId, payload, cancel.signal, from, run).finally(() => {
      stopWatching()
      aiAborters.delete(requestId)
    })
  })

  bridge.listen(cancelMessage(name), ([requestId]) => aiAborters.get(requestId as string)?.abort())
}

async function runStream<Name extends StreamName>(
  requestId: string,
  payload: Payload,
  signal: AbortSignal,
  page: PageRef,
  run: Run<Name>,
): Promise<void> {
  let hasEnded = false
  const send = (event: { readonly type: string }) => {
    if (hasEnded) return
    hasEnded = event.type === "done" || event.type === "error"
    page.push(requestId, event)
  }
  let failure = "The request ended without an answer."
  try {
    await run(payload, { requestId, signal, send: (event: StreamEvent<Name>) => send(event as { type: string }) })
  } catch (error) {
    failure = messageOf(error)
  }
  send({ type: "error", error: failure } as { type: string })
}
