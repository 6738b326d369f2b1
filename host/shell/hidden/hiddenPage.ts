import type { Protocol } from "devtools-protocol"
import { withTimeLimit } from "../../timeLimit.ts"
import { toPrivateAddress, toWebAddress } from "../address.ts"
import { createListeners } from "../listeners.ts"
import { fromProtocolBytes, type Session } from "../protocol/connection.ts"
import { evaluate } from "../protocol/evaluate.ts"
import type { HiddenPage, Picture, RefusedByPage } from "../shell.ts"
import { keyEvent, mouseEvent } from "./input.ts"
import { describeFailure, type LoadFailure } from "./loadFailure.ts"

export interface PageStart {
  readonly session: Session
  readonly targetId: string
  readonly width: number
  readonly height: number
  readonly background?: string
  /** Why the proxy could not reach a host, as the system names it. */
  proxyFailureOf(host: string): string | undefined
  /** Takes the page away, also one that is stuck in a loop. */
  close(): Promise<void>
}

export interface OwnHiddenPage extends HiddenPage {
  /** Where the page is being sent, in the form that the browser asks for; null while it is not. */
  readonly loading: string | null
}

export async function createHiddenPage(start: PageStart): Promise<OwnHiddenPage> {
  const { session, targetId } = start
  const loadFailed = createListeners<[LoadFailure & { url: string; mainFrame: boolean }]>()
  const status = createListeners<[number]>()
  const consoleLine = createListeners<["error" | "warning" | "info" | "debug", string]>()
  const refused = createListeners<[RefusedByPage]>()
  const closed = createListeners<[]>()
  const loaded = createListeners<[loaderId: string]>()
  /** Documents on their way, by request. */
  const documents = new Map<string, { readonly url: string; readonly mainFrame: boolean; isAnswered?: true }>()
  let size = { width: start.width, height: start.height }
  let isDestroyed = false
  let loading: string | null = null
  /** The loader of the document that came last. */
  let latest = ""
  let hasSentForm = false

  /**
   * An agent looks at what it has just corrected, and many small servers let pages be kept. But a step back would send a form
   * again. So once one was sent, pages are kept until the agent opens an address.
   */
  const askServers = (isAlways: boolean) => session.tell("Network.setCacheDisabled", { cacheDisabled: isAlways })

  session.on("Page.javascriptDialogOpening", ({ type, message }) => {
    session.tell("Page.handleJavaScriptDialog", { accept: type === "beforeunload" })
    if (type !== "beforeunload") refused.call({ kind: type === "alert" ? "message" : "question", text: message })
  })
  session.on("Page.windowOpen", ({ url }) => refused.call({ kind: "window", url }))
  session.on("Page.fileChooserOpened", () => refused.call({ kind: "files" }))
  session.on("Page.downloadWillBegin", ({ url, suggestedFilename }) =>
    refused.call({ kind: "download", url, name: suggestedFilename }),
  )
  session.on("Network.requestWillBeSent", ({ requestId, type, frameId, request }) => {
    if (type !== "Document") return
    documents.set(requestId, { url: request.url, mainFrame: frameId === targetId })
    if (request.method !== "POST") return
    hasSentForm = true
    if (!loading) askServers(false)
  })
  session.on("Network.responseReceived", ({ requestId, response }) => {
    const document = documents.get(requestId)
    if (!document?.mainFrame) return
    document.isAnswered = true
    status.call(response.status)
  })
  session.on("Network.loadingFinished", ({ requestId }) => void documents.delete(requestId))
  session.on("Network.loadingFailed", ({ requestId, errorText }) => {
    const document = documents.get(requestId)
    if (!document || !documents.delete(requestId)) return
    loadFailed.call({
      ...failureOf(errorText, document.url),
      url: visibleAddress(document.url),
      mainFrame: document.mainFrame,
    })
  })
  session.on("Page.lifecycleEvent", ({ name, frameId, loaderId }) => {
    if (frameId !== targetId) return
    if (name === "init") latest = loaderId
    if (name === "load") loaded.call(loaderId)
  })
  // A page that wants to leave while it loads gets no further, even when it has to stay.
  session.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === targetId && latest) loaded.call(latest)
  })
  session.on("Runtime.consoleAPICalled", ({ type, args }) =>
    consoleLine.call(levelOf(type), args.map(textOf).join(" ")),
  )
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
    consoleLine.call("error", exception ? `${text} ${textOf(exception)}` : text)
  })
  session.on("Log.entryAdded", ({ entry: { level, text, url, source } }) =>
    // The browser's text does not say what it could not load.
    consoleLine.call(
      level === "verbose" ? "debug" : level,
      source === "network" && url ? `${text} ${toPrivateAddress(url) ?? url}` : text,
    ),
  )

  const failureOf = (errorText: string, url: string) => describeFailure(errorText, start.proxyFailureOf(hostOf(url)))

  async function navigate(address: string): Promise<void> {
    const seen = new Set<string>()
    const stopWatching = loaded.add((loaderId) => seen.add(loaderId))
    try {
      const { errorText, loaderId } = await session.send("Page.navigate", { url: toWebAddress(address) })
      if (errorText) {
        const { description, code } = failureOf(errorText, address)
        throw new Error(`${description} (${code}) loading ${address}`)
      }
      if (!loaderId || seen.has(loaderId)) return
      await new Promise<void>((resolve) => {
        // Another document's event counts as well: the page may have replaced itself.
        const stop = loaded.add(() => settle())
        const stopClosed = closed.add(() => settle())
        const settle = () => {
          stop()
          stopClosed()
          resolve()
        }
      })
    } finally {
      stopWatching()
    }
  }

  async function setContentSize(width: number, height: number): Promise<void> {
    size = { width, height }
    await session.send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false })
  }

  async function capture({
    width = size.width,
    pageHeight,
  }: Parameters<HiddenPage["capture"]>[0] = {}): Promise<Picture> {
    const { cssVisualViewport } = await session.send("Page.getLayoutMetrics")
    const place = { x: cssVisualViewport.pageX, y: cssVisualViewport.pageY }
    const clip = { ...place, ...size, ...(pageHeight && { height: pageHeight }), scale: width / size.width }
    const { data } = await session.send("Page.captureScreenshot", {
      format: "png",
      clip,
      captureBeyondViewport: pageHeight !== undefined,
    })
    const png = fromProtocolBytes(data)
    if (png.length < 24) return { empty: true, width: 0, height: 0, png }
    return { empty: false, width: png.readUInt32BE(16), height: png.readUInt32BE(20), png }
  }

  /** Steps through the history. The empty page that every page begins with does not count. */
  async function historyEntry(step: 1 | -1): Promise<Protocol.Page.NavigationEntry | undefined> {
    const { entries, currentIndex } = await session.send("Page.getNavigationHistory")
    const entry = entries[currentIndex + step]
    return entry?.url === "about:blank" ? undefined : entry
  }
  async function go(step: 1 | -1): Promise<void> {
    const entry = await historyEntry(step)
    if (entry) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id })
  }

  session.tell("Page.enable")
  session.tell("Page.setLifecycleEventsEnabled", { enabled: true })
  session.tell("Page.setInterceptFileChooserDialog", { enabled: true })
  session.tell("Runtime.enable")
  session.tell("Log.enable")
  session.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
  askServers(true)
  if (start.background)
    session.tell("Emulation.setDefaultBackgroundColorOverride", { color: colorOf(start.background) })
  session.tell("Runtime.runIfWaitingForDebugger")
  await setContentSize(start.width, start.height)

  return {
    get destroyed() {
      return isDestroyed
    },
    get isLeaving() {
      // Nothing tells of the end of a document that is left halfway.
      return [...documents.values()].some(({ mainFrame, isAnswered }) => mainFrame && !isAnswered)
    },
    get loading() {
      return loading
    },
    async load(url, timeoutMs) {
      loading = new URL(toWebAddress(url)).href
      try {
        askServers(true)
        session.tell("Network.clearBrowserCache")
        await withTimeLimit(navigate(url), timeoutMs, `ERR_TIMED_OUT (-7) loading ${url}`)
      } catch (error) {
        // While it waits for an address the page would answer nothing else.
        session.tell("Page.stopLoading")
        throw error
      } finally {
        askServers(!hasSentForm)
        loading = null
      }
    },
    onLoadFailed: loadFailed.add,
    onStatus: status.add,
    onRefused: refused.add,
    onConsole: consoleLine.add,
    onClosed: closed.add,
    evaluate: (code, options) => evaluate(session, code, options),
    setContentSize,
    async repaint() {}, // the browser draws a hidden page at all times
    capture,
    async mouse(event) {
      await session.send("Input.dispatchMouseEvent", mouseEvent(event))
    },
    async key(event) {
      await session.send("Input.dispatchKeyEvent", keyEvent(event))
    },
    canGoBack: async () => (await historyEntry(-1)) !== undefined,
    canGoForward: async () => (await historyEntry(1)) !== undefined,
    goBack: () => go(-1),
    goForward: () => go(1),
    async destroy() {
      if (isDestroyed) return
      isDestroyed = true
      await start.close()
      closed.call()
    },
  }
}

/** Everybody else knows private addresses in their own form only. */
const visibleAddress = (url: string) => toPrivateAddress(url) ?? url

function hostOf(url: string): string {
  try {
    return new URL(url).hostname
  } catch {
    return ""
  }
}

function levelOf(type: Protocol.Runtime.ConsoleAPICalledEvent["type"]): "error" | "warning" | "info" | "debug" {
  if (type === "error" || type === "assert") return "error"
  return type === "warning" || type === "debug" ? type : "info"
}

const textOf = ({ value, description, type }: Protocol.Runtime.RemoteObject) => String(value ?? description ?? type)

function colorOf(hex: string): Protocol.DOM.RGBA {
  const [r = 255, g = 255, b = 255] = (hex.match(/[\da-f]{2}/gi) ?? []).map((pair) => Number.parseInt(pair, 16))
  return { r, g, b, a: 1 }
}
