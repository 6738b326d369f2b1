import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../common/failure.ts"
import type { LocalServerStay } from "../../common/records/localServer.ts"
import { askServer, findServer, type ServerPlace, serverKey } from "./findServer.ts"
import type { ServerAddress } from "./session.ts"

const retryAfterMs = 5_000
/** An application that replaces the server after an update needs this long at most to start its own. */
const replacedWithinMs = 1_500

/**
 * The account server of this computer, for as long as this application runs. All applications of the user share one:
 * whoever comes first starts it, and it ends by itself soon after the last has gone.
 */
export interface LocalServer extends ServerAddress {
  start(place: ServerPlace): void
  /** Tells the server where to take its models from. Requests made from now on wait until it knows. */
  tell(known: LocalServerStay): void
  leave(): void
}

export function createLocalServer(): LocalServer {
  const leaving = new AbortController()
  let base = ""
  let key = ""
  let failure: string | null = null
  let ready = signal()
  let known: LocalServerStay = { modelKeys: [] }
  let keyChanged = signal()

  async function live(place: ServerPlace): Promise<void> {
    // Only at the start: two applications of different versions would replace each other's server for ever.
    let mayReplace = true
    while (!leaving.signal.aborted) {
      const found = await findServer(place, mayReplace).catch((error) => {
        failure = `The account server on this computer could not start: ${messageOf(error)}`
        return ""
      })
      mayReplace = false
      // The address of a server that has gone is given up: anybody may listen there by now.
      base = found
      if (found) {
        failure = null
        key = serverKey(place.folder)
        await stay(place.folder).catch(() => {})
        holdRequests()
        await pause(replacedWithinMs)
      } else {
        // Requests fail for a while rather than wait for a server that can't be started.
        ready.give()
        await pause(retryAfterMs)
        holdRequests()
      }
    }
  }

  /** Those that wait already go on together with the later ones. */
  function holdRequests(): void {
    const earlier = ready
    ready = signal()
    void ready.given.then(earlier.give)
  }

  const pause = (ms: number) => wait(ms, undefined, { signal: leaving.signal, ref: false }).catch(() => {})

  /** Lasts until the connection breaks. A changed key goes out on a new one, and only then the old one ends. */
  async function stay(folder: string): Promise<void> {
    let previous: AbortController | null = null
    for (;;) {
      keyChanged = signal()
      const told = known
      const connection = new AbortController()
      const signals = AbortSignal.any([connection.signal, leaving.signal])
      const answer = await askServer(folder, base, "POST", "/local/stay", told, signals)
      previous?.abort()
      if (!answer.ok) return
      if (told === known) ready.give()
      const broken = answer.text().then(
        () => true,
        () => true,
      )
      if (await Promise.race([broken, keyChanged.given.then(() => false)])) return
      previous = connection
    }
  }

  return {
    get base() {
      return base
    },
    get key() {
      return key
    },
    get failure() {
      return failure
    },
    get ready() {
      return ready.given
    },
    start: (place) => void live(place),
    tell(given) {
      known = given
      holdRequests()
      keyChanged.give()
    },
    leave: () => leaving.abort(),
  }
}

function signal() {
  let give = () => {}
  const given = new Promise<void>((resolve) => {
    give = resolve
  })
  return { given, give }
}
