import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { cancelMessage } from "../common/bridge/buildBridge.ts"
import type { StreamEvent, StreamName } from "../common/bridge.ts"
import { createHost } from "../host/bridge/createHost.ts"
import type { Host } from "../host/host.ts"
import { readLaunch } from "../host/launch.ts"
import type { PageRef, Shell } from "../host/shell/shell.ts"

type Handler = (args: unknown[], from: PageRef) => unknown

export interface FakeHost {
  /** What an area's `register` gets. */
  readonly host: Host
  readonly userData: string
  /** Everything that was pushed to the page: the channel, then its values. */
  readonly pushed: readonly unknown[][]
  /** Asks as the page would; the arguments are those that the host operation takes. */
  request(name: string, ...args: unknown[]): Promise<unknown>
  send(name: string, ...args: unknown[]): void
  /** Starts a stream; `events` settles with all of its events after the last one. */
  stream<Name extends StreamName>(
    name: Name,
    payload: Record<string, unknown>,
  ): { readonly events: Promise<StreamEvent<Name>[]>; cancel(): void }
  ready(): Promise<void>
  quit(): Promise<void>
  /** As a reload or a closed window does. */
  losePage(): void
}

/**
 * A host without a browser for the tests of an area, with a user-data folder of its own. `members` replaces what the
 * area asks of the shell; anything else that is asked fails by its name.
 * `using fake = createFakeHost()` removes the folder when the test ends.
 */
export function createFakeHost(members: Partial<Shell> = {}, args: readonly string[] = []): FakeHost & Disposable {
  const folder = mkdtempSync(join(tmpdir(), "pelmora-test-"))
  const userData = join(folder, "data")
  const handlers = new Map<string, Handler>()
  const readySteps: (() => unknown)[] = []
  const quitSteps: (() => unknown)[] = []
  const pushed: unknown[][] = []
  const waiting = new Map<string, (event: unknown) => void>()
  let page = newPage()
  let streamCount = 0

  function newPage() {
    const goneSteps = new Set<() => void>()
    const state = { gone: false }
    const ref: PageRef = {
      get gone() {
        return state.gone
      },
      push(channel, ...values) {
        if (state.gone) return
        const stream = waiting.get(channel)
        if (stream) stream(values[0])
        else pushed.push([channel, ...values])
      },
      onGone(fn) {
        goneSteps.add(fn)
        return () => void goneSteps.delete(fn)
      },
    }
    const lose = () => {
      state.gone = true
      for (const step of goneSteps) step()
    }
    return { ref, lose }
  }

  const send = (name: string, ...args: unknown[]) => {
    try {
      handlerOf(name)(args, page.ref)
    } catch {
      // Nobody waits for the outcome of a message.
    }
  }

  function handlerOf(name: string): Handler {
    const handler = handlers.get(name)
    if (!handler) throw new Error(`No area answers "${name}".`)
    return handler
  }

  const shell: Partial<Shell> = {
    life: {
      setName() {},
      version: "1.2.3",
      locale: "en-US",
      platform: process.platform,
      arch: process.arch,
      packaged: false,
      args: [],
      executable: process.execPath,
      canReopen: false,
      begin() {},
      onReady: (fn) => void readySteps.push(fn),
      onDrawn: (fn) => void readySteps.push(fn),
      onActivate() {},
      onAllWindowsClosed() {},
      onBeforeQuit: (fn) => void quitSteps.push(fn),
      onWillQuit: (fn) => void quitSteps.push(fn),
      quit: async () => true,
      fail() {},
    },
    paths: {
      appData: () => folder,
      userData: () => userData,
      setUserData() {},
      oldUserData: () => join(folder, "old"),
      home: () => join(folder, "home"),
      temp: () => join(folder, "temp"),
      downloads: () => join(folder, "downloads"),
      app: () => join(folder, "app"),
      resources: () => join(folder, "resources"),
      browser: () => null,
    },
    bridge: {
      handle: (name, fn) => void handlers.set(name, fn),
      listen: (name, fn) => void handlers.set(name, fn),
      fact: (name, read) => void handlers.set(name, read),
      push: (channel, ...values) => page.ref.push(channel, ...values),
    },
    secrets: {
      prepare: async () => {},
      available: () => true,
      encrypt: (text) => Buffer.from(text).reverse(),
      decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
    },
    pty: null,
    updates: null,
    ...members,
  }

  const missing = (group: string) =>
    new Proxy(
      {},
      {
        get: (_, name) => () => {
          throw new Error(`This test's shell has no ${group}.${String(name)}.`)
        },
      },
    )
  const fake = new Proxy(shell, {
    get: (target, name) => (name in target ? target[name as keyof Shell] : missing(String(name))),
  }) as Shell

  return {
    host: createHost(fake, readLaunch(args, {})),
    userData,
    pushed,
    async request(name, ...args) {
      return await handlerOf(name)(args, page.ref)
    },
    send,
    stream<Name extends StreamName>(name: Name, payload: Record<string, unknown>) {
      const requestId = `test_0_${streamCount++}`
      const events = new Promise<StreamEvent<Name>[]>((resolve) => {
        const seen: StreamEvent<Name>[] = []
        waiting.set(requestId, (event) => {
          seen.push(event as StreamEvent<Name>)
          const { type } = event as { type: string }
          if (type === "done" || type === "error") resolve(seen)
        })
      })
      send(name, { requestId, ...payload })
      return { events, cancel: () => send(cancelMessage(name), requestId) }
    },
    async ready() {
      await Promise.all(readySteps.map((step) => step()))
    },
    async quit() {
      for (const step of quitSteps) await step()
    },
    losePage() {
      page.lose()
      page = newPage()
    },
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }),
  }
}
