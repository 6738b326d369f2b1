import { rm } from "node:fs/promises"
import path from "node:path"
import type { Protocol } from "devtools-protocol"
import { type NetworkProxy, startProxy } from "../browser/proxy.ts"
import { type BrowserStart, type RunningBrowser, startBrowser } from "../browser/startBrowser.ts"
import type { SchemeRegistry } from "../requests/schemes.ts"
import type { HiddenPages, Partition } from "../shell.ts"
import { createHiddenPage, type OwnHiddenPage } from "./hiddenPage.ts"
import { answerDocumentRequests, judgeWebRequests } from "./pageRequests.ts"

export interface HiddenPagesOptions {
  startOptions(): Pick<BrowserStart, "programs" | "locale" | "mayLackSandbox"> & { readonly userData: string }
  readonly schemes: SchemeRegistry
}

export interface RunningHiddenPages extends HiddenPages {
  close(): Promise<void>
}

/** Storage of its own, and a road of its own to the network. */
interface Context {
  readonly id: string
  readonly proxy: NetworkProxy
}

/** The browser would connect to its search engine ahead of any search, by the road that a page may use. */
const NO_SEARCH = { keyword: "none", short_name: "None", url: "https://127.0.0.1/?q={searchTerms}" }
/** Each window would load the popups of its address bar as pages, which costs more than most documents do. */
const NO_ADDRESS_BAR_PAGES = "--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup"
/**
 * Whoever frees a port may end all that is connected to it. Without a network process of its own that is the whole browser,
 * whose end is noticed; otherwise each further address would be answered with an error.
 */
const ONE_WITH_ITS_NETWORK = "--enable-features=NetworkServiceInProcess2"
/** A document looks as in the main window, which is dark, unless it is asked otherwise; a web site as most people see it. */
const LIGHT = [{ name: "prefers-color-scheme", value: "light" }]
/**
 * An address of any other kind ("mailto:", "ssh:") makes no request that could be refused. The browser would hand it to
 * another program of the user's, or put a question over the page that takes all further input.
 */
const WEB_ONLY = {
  url_blocklist: ["*"],
  url_allowlist: ["http", "https", "about", "blob", "data"].map((scheme) => `${scheme}:*`),
}
/** So refused, the page would give way to an error page. Wherever it hears of the move first, it stays. */
const STAY = `globalThis.navigation?.addEventListener("navigate", (event) => {
  if (!/^(https?|about|blob|data):/.test(event.destination.url)) event.preventDefault()
})`
const FORGET_MS = 10_000
/** This computer's own servers are reached directly, so that their failures keep their names. */
const DIRECT_HOSTS = "<-loopback>;127.0.0.1;localhost;*.localhost;[::1]"

/**
 * Pages without a window, in a browser process of their own: a hidden page beside the main window would not paint. The
 * process starts with the first page and stays, because the partitions live in its memory.
 */
export function createHiddenPages({ startOptions, schemes }: HiddenPagesOptions): RunningHiddenPages {
  const partitions = new Map<string, { readonly allow: (url: string) => boolean; context?: Promise<Context> }>()
  const pages = new Map<string, OwnHiddenPage>()
  const guards = new Map<string, (url: string) => boolean>()
  /** Those that pages have opened, and that are being closed. */
  const openedWindows = new Set<string>()
  const proxies: NetworkProxy[] = []
  let refusingProxy: Promise<NetworkProxy> | null = null
  const creating = new Set<Promise<unknown>>()
  const sessionIds = new Map<string, string>()
  let current: Promise<RunningBrowser> | null = null

  /** Whether a document wants to leave the address that it was sent to. */
  function leaves(frameId: string, url: string): boolean {
    const page = pages.get(frameId)
    return page !== undefined && page.loading !== url
  }

  function allowsRequest({ request: { url }, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent): boolean {
    if (openedWindows.has(frameId)) return false
    if (resourceType === "Document" && guards.get(frameId)?.(url) === false) return false
    return [...partitions.values()].some(({ allow }) => allow(url))
  }

  function running(): Promise<RunningBrowser> {
    current ??= start().catch((error) => {
      current = null
      throw error
    })
    return current
  }

  async function start(): Promise<RunningBrowser> {
    const { userData, ...options } = startOptions()
    const running = await startBrowser({
      ...options,
      folder: path.join(userData, "hidden-browser"),
      preferences: {
        default_search_provider_data: { template_url_data: NO_SEARCH },
        policy: WEB_ONLY,
        // In the browser's own viewer an agent finds no text, and a picture of it is black.
        plugins: { always_open_pdf_externally: true },
      },
      proxyPort: (await refuseAll()).port,
      flags: ["--no-startup-window", NO_ADDRESS_BAR_PAGES, ONE_WITH_ITS_NETWORK],
      isHidden: true,
    })
    const { browser } = running
    void running.ended.then(() => {
      current = null
      for (const partition of partitions.values()) partition.context = undefined
      for (const page of pages.values()) void page.destroy()
    })
    browser.on("Target.attachedToTarget", async ({ sessionId, targetInfo: { targetId, openerId } }) => {
      if (openerId) openedWindows.add(targetId)
      sessionIds.set(targetId, sessionId)
      await Promise.allSettled(creating)
      if (pages.has(targetId) || !sessionIds.has(targetId)) return
      openedWindows.add(targetId)
      // A page has opened a window. It has to go on before it can be closed, or its opener would wait for ever.
      running.session(sessionId).tell("Runtime.runIfWaitingForDebugger")
      browser.tell("Target.closeTarget", { targetId })
    })
    browser.on("Target.detachedFromTarget", ({ sessionId }) => {
      for (const [targetId, id] of sessionIds) {
        if (id !== sessionId) continue
        sessionIds.delete(targetId)
        // Its request may still be on the way here.
        setTimeout(() => openedWindows.delete(targetId), FORGET_MS).unref()
        void pages.get(targetId)?.destroy()
      }
    })
    await judgeWebRequests(browser, allowsRequest, (frameId) => pages.get(frameId)?.loading === null)
    await browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }],
    })
    return running
  }

  async function openProxy(allow: (url: string) => boolean): Promise<NetworkProxy> {
    const proxy = await startProxy(allow)
    proxies.push(proxy)
    return proxy
  }

  const refuseAll = () => (refusingProxy ??= openProxy(() => false))

  async function createContext(proxy: NetworkProxy, proxyBypassList: string): Promise<Context> {
    const { browser } = await running()
    const { browserContextId } = await browser.send("Target.createBrowserContext", {
      disposeOnDetach: true,
      proxyServer: `http://127.0.0.1:${proxy.port}`,
      proxyBypassList,
    })
    browser.tell("Browser.setDownloadBehavior", { behavior: "deny", browserContextId, eventsEnabled: true })
    // All that are not granted here are denied.
    await browser.send("Browser.grantPermissions", { permissions: [], browserContextId })
    return { id: browserContextId, proxy }
  }

  async function contextOf(partition: Partition | undefined): Promise<Context> {
    const found = partitions.get(partition?.name ?? "")
    if (!found) throw new Error("A web page needs a partition.")
    found.context ??= openProxy(found.allow).then((proxy) => createContext(proxy, DIRECT_HOSTS))
    return found.context
  }

  return {
    partition(name, allow) {
      if (!partitions.has(name)) partitions.set(name, { allow })
      return { name }
    },
    async open({ kind, partition, width, height, background, isLight, mayNavigate }) {
      const connection = await running()
      const { browser, session } = connection
      const isDocument = kind === "document"
      // A fresh context each time, so that a check of a document cannot change its reader's data.
      const context = isDocument ? await createContext(await refuseAll(), "<-loopback>") : await contextOf(partition)
      const opening = (async () => {
        const { targetId } = await browser.send("Target.createTarget", {
          url: "about:blank",
          browserContextId: context.id,
          // Of several tabs in one window, the browser draws the newest alone.
          newWindow: true,
        })
        const pageSession = session(sessionIds.get(targetId) as string)
        if (mayNavigate) guards.set(targetId, mayNavigate)
        pageSession.tell("Page.addScriptToEvaluateOnNewDocument", {
          source: STAY,
          worldName: "stay",
          runImmediately: true,
        })
        if (isDocument) {
          answerDocumentRequests(connection, pageSession, schemes, leaves)
          // They are opened for their pictures.
          pageSession.tell("Emulation.setScrollbarsHidden", { hidden: true })
        }
        if (isLight || !isDocument) pageSession.tell("Emulation.setEmulatedMedia", { features: LIGHT })
        const page = await createHiddenPage({
          session: pageSession,
          targetId,
          width,
          height,
          background,
          proxyFailureOf: context.proxy.failureOf,
          async close() {
            pages.delete(targetId)
            await browser.send("Target.closeTarget", { targetId }).catch(() => {}) // it may have gone by itself
            guards.delete(targetId)
            if (isDocument) browser.tell("Target.disposeBrowserContext", { browserContextId: context.id })
          },
        })
        pages.set(targetId, page)
        return page
      })()
      creating.add(opening)
      return opening.finally(() => creating.delete(opening))
    },
    async close() {
      const closing = await current?.catch(() => null)
      current = null
      await closing?.close()
      for (const proxy of proxies) proxy.close()
      if (closing) await rm(closing.folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
