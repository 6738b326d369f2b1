import { bridgeMembers, type HostBridge } from "../bridge.ts"
import type { Member, StreamMember } from "./kinds.ts"

/** What the bridge needs of the transport. */
interface Wire {
  request(name: string, ...args: unknown[]): Promise<unknown>
  send(name: string, ...args: unknown[]): void
  listen(channel: string, fn: (...values: unknown[]) => void): () => void
  fact(name: string): unknown
  pathForFile(file: unknown): string | null
}

type Table = { readonly [name: string]: Member | Table }
type Call = (...args: unknown[]) => unknown

/**
 * Makes the object `window.pmr` of one page load. `registered` names every operation, one-way message and fact that the
 * host has; members without one are absent, so that page code sees what is not available here.
 */
export function buildBridge(wire: Wire, registered: readonly string[]): HostBridge {
  const known = new Set(registered)
  let reqSeq = 0

  function buildGroup(table: Table, prefix: string): Record<string, unknown> | undefined {
    const group: Record<string, unknown> = {}
    let isAnswered = false
    for (const [name, entry] of Object.entries(table)) {
      const path = prefix + name
      const built = isMember(entry) ? buildMember(entry, path) : buildGroup(entry, `${path}.`)
      if (built === undefined) continue
      group[name] = built
      if (entry.kind !== "subscription") isAnswered = true
    }
    // Nobody would ever push to the subscriptions of a group that answers nothing.
    return isAnswered ? group : undefined
  }

  function buildMember(member: Member, path: string): unknown {
    switch (member.kind) {
      case "request": {
        const operation = member.operation ?? path
        const shape = member.shape as Call | undefined
        if (!known.has(operation)) return undefined
        return (...args: unknown[]) => wire.request(operation, ...(shape ? (shape(...args) as unknown[]) : args))
      }
      case "message":
        return known.has(path) ? (...args: unknown[]) => wire.send(path, ...args) : undefined
      case "subscription":
        return (callback: Call) => wire.listen(path, callback)
      case "stream":
        return known.has(path) ? streamCall(member, path) : undefined
      case "value":
        return known.has(path) ? wire.fact(path) : undefined
      case "local":
        return wire.pathForFile
    }
  }

  /**
   * The events of a run arrive on a channel named by its request id, until the first of type "done" or "error". The
   * page listens before it starts the run, so that no early event is missed.
   */
  function streamCall(member: StreamMember<never, unknown>, path: string): Call {
    const shape = member.shape as (...args: unknown[]) => Record<string, unknown>
    return (...args) => {
      const onEvent = args.pop() as Call
      const requestId = `${member.prefix}_${Date.now()}_${reqSeq++}`
      const stopListening = wire.listen(requestId, (event) => {
        const { type } = event as { type: string }
        if (type === "done" || type === "error") stopListening()
        onEvent(event)
      })
      wire.send(path, { requestId, ...shape(...args) })
      return () => {
        wire.send(cancelMessage(path), requestId)
        if (!member.isHeardOut) stopListening()
      }
    }
  }

  // The table above builds exactly what the members declare; the types of the two cannot be tied together here.
  return (buildGroup(bridgeMembers as unknown as Table, "") ?? {}) as HostBridge
}

/** The one-way message that ends a run of a stream early. */
export const cancelMessage = (stream: string): string => `${stream}.cancel`

function isMember(entry: Member | Table): entry is Member {
  return typeof entry.kind === "string"
}
