import { PAGE_ORIGIN } from "../address.ts"
import type { BridgeRegistry } from "../bridge/bridgeHost.ts"
import { RECEIVE_FUNCTION, type ScriptSettings, SEND_BINDING, SETTINGS_GLOBAL } from "../bridge/messages.ts"
import { createPageLink, type PageLink } from "../bridge/pageLink.ts"
import { createListeners } from "../listeners.ts"
import type { Connection, Session } from "../protocol/connection.ts"
import { prepareFrames } from "../protocol/frames.ts"
import type { Off } from "../shell.ts"

export interface PageScript {
  readonly text: string
  readonly platform: string
  readonly development: boolean
}

/** The one page that gets the bridge, through all of its loads. */
export interface MainPage {
  readonly session: Session
  readonly targetId: string
  readonly link: PageLink | null
  /** Settles when the first load has a way to the host. */
  readonly begun: Promise<void>
  /** The page's script holds the facts, so it is registered anew when they have changed since the last load. */
  refreshScript(): Promise<void>
  onLoaded(fn: () => void): Off
  /** The page shows something for the first time since it was loaded. */
  onDrawn(fn: () => void): Off
  onGone(fn: () => void): Off
  /** Where the files lie that the page holds under a key; null for those that lie nowhere. */
  pathsOfHeldFiles(key: string, count: number): Promise<(string | null)[]>
  end(): void
}

export function createMainPage(
  connection: Connection,
  sessionId: string,
  targetId: string,
  bridge: BridgeRegistry,
  script: PageScript,
): MainPage {
  const session = connection.session(sessionId)
  const links = new Map<number, PageLink>()
  const loaded = createListeners<[]>()
  const drawn = createListeners<[]>()
  const gone = createListeners<[]>()
  let announceBegin = () => {}
  const begun = new Promise<void>((resolve) => {
    announceBegin = resolve
  })
  let current: PageLink | null = null
  let registered: { readonly source: string; readonly identifier: Promise<string> } | null = null

  session.on("Runtime.executionContextCreated", ({ context }) => {
    // Frames of the page's process, and whatever else may have been loaded here, get no way to the host.
    if (!context.auxData?.isDefault || context.auxData.frameId !== targetId || context.origin !== PAGE_ORIGIN) return
    current?.end()
    current = createPageLink(session, context.uniqueId)
    links.set(context.id, current)
    announceBegin()
    void refreshScript()
  })
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => leave(executionContextId))
  session.on("Runtime.executionContextsCleared", () => {
    for (const id of [...links.keys()]) leave(id)
  })
  session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
    const link = links.get(executionContextId)
    const message = link?.readPiece(payload)
    if (link && message) bridge.receive(message, link)
  })
  session.on("Page.loadEventFired", loaded.call)
  session.on("Page.lifecycleEvent", ({ frameId, name }) => {
    if (frameId === targetId && name === "firstContentfulPaint") drawn.call()
  })
  session.on("Inspector.targetCrashed", () => current?.end())

  session.tell("Page.enable")
  session.tell("Page.setLifecycleEventsEnabled", { enabled: true })
  session.tell("Runtime.enable")
  // Else every error, also one that is caught, has the whole script of the page read again to name its line.
  session.tell("Runtime.setMaxCallStackSizeToCapture", { size: 0 })
  session.tell("Runtime.addBinding", { name: SEND_BINDING })
  // Documents in frames get the script as well, without what belongs to the page.
  prepareFrames(connection, session, (frame) => {
    frame.tell("Page.enable")
    frame.tell("Page.addScriptToEvaluateOnNewDocument", { source: sourceWith({}), runImmediately: true })
  })
  void refreshScript()
  session.tell("Runtime.runIfWaitingForDebugger")

  // Each command is sent before the next one of the session; while a page is on its way none of them is answered.
  async function refreshScript(): Promise<void> {
    const source = sourceWith({ facts: bridge.readFacts() })
    if (source === registered?.source) return
    const before = registered?.identifier
    const adding = session.send("Page.addScriptToEvaluateOnNewDocument", { source })
    registered = { source, identifier: adding.then(({ identifier }) => identifier) }
    // A second script would find no way to the host any more, so the first one has to go.
    const identifier = await before?.catch(() => undefined)
    if (identifier) session.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier })
    await adding.catch(() => {})
  }

  function leave(contextId: number): void {
    links.get(contextId)?.end()
    links.delete(contextId)
  }

  function sourceWith(more: Pick<ScriptSettings, "facts">): string {
    const settings: ScriptSettings = { platform: script.platform, development: script.development, ...more }
    return `globalThis.${SETTINGS_GLOBAL} = ${JSON.stringify(settings)};\n${script.text}`
  }

  return {
    session,
    targetId,
    begun,
    get link() {
      return current?.gone ? null : current
    },
    refreshScript,
    onLoaded: loaded.add,
    onDrawn: drawn.add,
    onGone: gone.add,
    pathsOfHeldFiles: (key, count) => {
      const indexes = Array.from({ length: count }, (_, index) => index)
      return Promise.all(indexes.map((index) => pathOfHeldFile(session, key, index)))
    },
    end() {
      for (const id of [...links.keys()]) leave(id)
      gone.call()
    },
  }
}

/** Where a file lies that the page holds under a key; null when it lies nowhere. */
async function pathOfHeldFile(session: Session, key: string, index: number): Promise<string | null> {
  const expression = `${RECEIVE_FUNCTION}.heldFile(${JSON.stringify(key)}, ${index})`
  const { result } = await session.send("Runtime.evaluate", { expression })
  const { objectId } = result
  if (!objectId) return null
  const info = await session.send("DOM.getFileInfo", { objectId }).catch(() => undefined)
  session.tell("Runtime.releaseObject", { objectId })
  return info?.path || null
}
