import { randomBytes } from "node:crypto"
import { type AddressInfo, createServer, type Socket } from "node:net"
import { messageOf } from "../../common/failure.ts"
import { type JsonRecord, listOf, textOf } from "../../common/json.ts"
import { writeAtomicSync } from "../files/writeAtomic.ts"
import { createLineLink, type LineLink } from "./lineLink.ts"
import type { SharedPage } from "./sharedHost.ts"

interface RemotePage {
  readonly page: SharedPage
  lose(): void
}

const TELL_AGAIN_MS = 5_000

export interface Followers {
  push(channel: string, values: readonly unknown[]): void
  end(): void
}

interface FollowersParts {
  /** Tells the other instances, and nobody but the user, where this one listens. */
  readonly file: string
  answer(name: string, args: readonly unknown[], from: SharedPage): unknown
  /** One of them pushes to the page of this instance too. */
  onPush(channel: string, values: readonly unknown[]): void
}

/** Lets the other instances of the folder ask this one. */
export function listenToFollowers({ file, answer, onPush }: FollowersParts): Followers {
  const key = randomBytes(32).toString("hex")
  const followers = new Set<LineLink>()
  let hasEnded = false
  const server = createServer(follow)
  server.on("error", () => {}) // this instance works on, and the others wait for it
  server.listen(0, "127.0.0.1", tell)
  server.unref()

  function tell(): void {
    const address = server.address() as AddressInfo | null
    if (!address) return
    try {
      writeAtomicSync(file, JSON.stringify({ port: address.port, key }), { mode: 0o600 })
    } catch {
      setTimeout(tell, TELL_AGAIN_MS).unref() // the disk may be full
    }
  }

  function follow(socket: Socket): void {
    const pages = new Map<string, RemotePage>()
    const link = createLineLink(socket, take, () => {
      followers.delete(link)
      // Once this instance has ended, its followers' pages go on with the next one.
      if (!hasEnded) for (const { lose } of pages.values()) lose()
    })

    function take(message: JsonRecord): void {
      if (!followers.has(link)) greet(message)
      else if (message.kind === "gone") {
        pages.get(textOf(message.page))?.lose()
        pages.delete(textOf(message.page))
      } else if (message.kind === "push") {
        onPush(textOf(message.channel), listOf(message.values))
        for (const other of followers) if (other !== link) other.send(message)
      } else if (message.kind === "ask") void reply(message)
    }

    function greet({ kind, key: given }: JsonRecord): void {
      if (kind !== "hello" || given !== key) return void link.end()
      followers.add(link)
      link.send({ kind: "hello" })
    }

    async function reply({ id, name, args, page }: JsonRecord): Promise<void> {
      try {
        const value = await answer(textOf(name), listOf(args), pageOf(textOf(page)))
        link.send({ kind: "answer", id, value })
      } catch (error) {
        link.send({ kind: "answer", id, error: messageOf(error) })
      }
    }

    function pageOf(id: string): SharedPage {
      const known =
        pages.get(id) ?? remotePage(id, (channel, values) => link.send({ kind: "push", channel, values, page: id }))
      pages.set(id, known)
      return known.page
    }
  }

  return {
    push(channel, values) {
      for (const { send } of followers) send({ kind: "push", channel, values })
    },
    end() {
      hasEnded = true
      server.close()
      for (const { end } of followers) end()
    },
  }
}

function remotePage(id: string, push: (channel: string, values: readonly unknown[]) => void): RemotePage {
  const goneSteps = new Set<() => void>()
  let isGone = false
  return {
    page: {
      id,
      get gone() {
        return isGone
      },
      push: (channel, ...values) => push(channel, values),
      onGone(step) {
        goneSteps.add(step)
        return () => void goneSteps.delete(step)
      },
    },
    lose() {
      isGone = true
      for (const step of goneSteps) step()
    },
  }
}
