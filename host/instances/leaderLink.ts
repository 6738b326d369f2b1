import { readFileSync } from "node:fs"
import { connect } from "node:net"
import { type JsonRecord, listOf, parseJson, recordOf, textOf } from "../../common/json.ts"
import { createLineLink } from "./lineLink.ts"

/** Whoever has taken the port of a leader that is gone does not greet. */
const GREETING_WITHIN_MS = 2_000

/** The leader has gone before it answered; the next one has to be asked. */
export class LeaderGone extends Error {}

export interface LeaderLink {
  /** `pageId`: on whose behalf. */
  ask(name: string, args: readonly unknown[], pageId: string): Promise<unknown>
  /** To the pages of all other instances. */
  push(channel: string, values: readonly unknown[]): void
  losePage(pageId: string): void
  end(): void
}

export interface LeaderLinkParts {
  /** Says where the leader listens, and its key. */
  readonly file: string
  /** Without a page it is for whichever there is. */
  onPush(channel: string, values: readonly unknown[], pageId: string | undefined): void
  onEnd(): void
}

/** Joins the instance that leads. Null when there is none, or when it is not ready yet. */
export function joinLeader({ file, onPush, onEnd }: LeaderLinkParts): Promise<LeaderLink | null> {
  const place = readPlace(file)
  if (!place) return Promise.resolve(null)
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let lastId = 0

  return new Promise((settle) => {
    let hasJoined = false
    let hasEnded = false
    const link = createLineLink(connect(place.port, "127.0.0.1"), take, () => {
      clearTimeout(patience)
      hasEnded = true
      for (const { reject } of waiting.values()) reject(new LeaderGone())
      if (hasJoined) onEnd()
      else settle(null)
    })
    const patience = setTimeout(link.end, GREETING_WITHIN_MS)
    link.send({ kind: "hello", key: place.key })

    function take(message: JsonRecord): void {
      if (message.kind === "hello") {
        clearTimeout(patience)
        hasJoined = true
        settle({
          ask,
          push: (channel, values) => link.send({ kind: "push", channel, values }),
          losePage: (page) => link.send({ kind: "gone", page }),
          end: link.end,
        })
      } else if (message.kind === "push") {
        onPush(textOf(message.channel), listOf(message.values), textOf(message.page) || undefined)
      } else if (message.kind === "answer") {
        const request = waiting.get(Number(message.id))
        waiting.delete(Number(message.id))
        if (message.error === undefined) request?.resolve(message.value)
        else request?.reject(new Error(textOf(message.error)))
      }
    }

    function ask(name: string, args: readonly unknown[], page: string): Promise<unknown> {
      const id = ++lastId
      return new Promise((resolve, reject) => {
        if (hasEnded) return reject(new LeaderGone())
        waiting.set(id, { resolve, reject })
        link.send({ kind: "ask", id, name, args, page })
      })
    }
  })
}

function readPlace(file: string): { readonly port: number; readonly key: string } | null {
  try {
    const { port, key } = recordOf(parseJson(readFileSync(file, "utf8")))
    return Number(port) > 0 && Number(port) < 65_536 ? { port: Number(port), key: textOf(key) } : null
  } catch {
    return null
  }
}
