import { setTimeout as wait } from "node:timers/promises"
import type { Protocol } from "devtools-protocol"
import { createListeners } from "../listeners.ts"
import { evaluate } from "../protocol/evaluate.ts"
import type { MainWindow, Rect, WindowOptions } from "../shell.ts"
import { noteFrontWindow, setAlwaysOnTop } from "./alwaysOnTop.ts"
import type { MainPage } from "./mainPage.ts"

const CLOSE_TIMEOUT_MS = 5000
/**
 * A closing page that is busy for half a second is taken away, with all that it has not saved. So it saves before, and
 * has the time that it needs.
 */
const SAVE_FIRST = `dispatchEvent(new Event("beforeunload", { cancelable: true })); dispatchEvent(new Event("closing"))`
/** The user may still be dragging the window's edge. */
const RESIZE_PAUSE_MS = 200

export interface ControlledWindow extends MainWindow {
  /** The page says so whenever the size of its window has changed. */
  noteResize(): void
}

export function createMainWindow(page: MainPage, browserPid: number, options: WindowOptions): ControlledWindow {
  const { session } = page
  const readyToShow = createListeners<[]>()
  const maximizedChanged = createListeners<[boolean]>()
  const closed = createListeners<[]>()
  const crashed = createListeners<[string]>()
  let minimum = { width: options.minWidth, height: options.minHeight }
  let isDestroyed = false
  let isReady = false
  let wasMaximized = false
  let sizeTimer: NodeJS.Timeout | undefined
  let closing: Promise<boolean> | null = null

  page.onLoaded(() => {
    if (isReady) return
    isReady = true
    readyToShow.call()
  })
  page.onGone(() => {
    isDestroyed = true
    clearTimeout(sizeTimer)
    closed.call()
  })
  session.on("Inspector.targetCrashed", () => crashed.call("crashed"))

  const readWindow = () => session.send("Browser.getWindowForTarget")

  async function change(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await readWindow()
    await session.send("Browser.setWindowBounds", { windowId, bounds })
  }

  async function restore(): Promise<void> {
    if ((await readWindow()).bounds.windowState !== "normal") await change({ windowState: "normal" })
  }

  async function setBounds({ x, y, width, height }: Rect): Promise<void> {
    await restore() // a maximised window would keep its size
    await change({ left: x, top: y, width: Math.max(width, minimum.width), height: Math.max(height, minimum.height) })
  }

  /** The browser itself knows neither an event for the maximised state nor a smallest size. */
  async function lookAtWindow(): Promise<void> {
    const { windowState } = (await readWindow()).bounds
    const isMaximized = windowState === "maximized"
    if (isMaximized === wasMaximized || windowState === "minimized") return
    wasMaximized = isMaximized
    maximizedChanged.call(isMaximized)
  }

  async function growToMinimum(): Promise<void> {
    const { windowState, width = 0, height = 0 } = (await readWindow()).bounds
    if (windowState !== "normal" || (width >= minimum.width && height >= minimum.height)) return
    await change({ width: Math.max(width, minimum.width), height: Math.max(height, minimum.height) })
  }

  function close(): Promise<boolean> {
    closing ??= askToClose().finally(() => {
      closing = null
    })
    return closing
  }

  /** The page may have a question first. While its user thinks, there is no hurry. */
  async function askToClose(): Promise<boolean> {
    if (isDestroyed) return true
    return new Promise((resolve) => {
      // A page that is stuck in a loop hears nothing, but can still be taken away.
      const forceClose = () => session.tell("Target.closeTarget", { targetId: page.targetId })
      const timer = setTimeout(forceClose, CLOSE_TIMEOUT_MS)
      let isAskedToLeave = false
      const settle = (isClosed: boolean) => {
        clearTimeout(timer)
        for (const off of subscriptions) off()
        resolve(isClosed)
      }
      const subscriptions = [
        session.on("Page.javascriptDialogOpening", ({ type }) => {
          isAskedToLeave = type === "beforeunload"
          clearTimeout(timer)
        }),
        session.on("Page.javascriptDialogClosed", ({ result }) => {
          if (isAskedToLeave && !result) settle(false)
          else timer.refresh()
        }),
        closed.add(() => settle(true)),
      ]
      const saving = session.send("Runtime.evaluate", { expression: SAVE_FIRST })
      void saving.catch(() => {}).then(() => session.tell("Page.close"))
    })
  }

  return {
    get destroyed() {
      return isDestroyed
    },
    get page() {
      return page.link
    },
    async show() {
      await session.send("Page.bringToFront")
    },
    minimize: () => change({ windowState: "minimized" }),
    maximize: async () => {
      await restore() // one step at a time: a minimised window cannot be maximised
      await change({ windowState: "maximized" })
    },
    restore,
    close,
    isMaximized: async () => (await readWindow()).bounds.windowState === "maximized",
    async bounds() {
      const { left: x = 0, top: y = 0, width = 0, height = 0 } = (await readWindow()).bounds
      return { x, y, width, height }
    },
    setBounds,
    setMinimumSize(width, height) {
      minimum = { width, height }
    },
    setAlwaysOnTop: (on) => setAlwaysOnTop(browserPid, on),
    noteFront: noteFrontWindow,
    async reload({ skipCache = false } = {}) {
      await session.send("Page.reload", { ignoreCache: skipCache })
    },
    evaluate: (code) => evaluate(session, code),
    onReadyToShow(fn) {
      if (isReady) void wait(0).then(fn)
      return isReady ? () => {} : readyToShow.add(fn)
    },
    onMaximizedChanged: maximizedChanged.add,
    onClosed: closed.add,
    onCrashed: crashed.add,
    noteResize() {
      lookAtWindow().catch(() => {}) // the window may just be closing
      clearTimeout(sizeTimer)
      sizeTimer = setTimeout(() => growToMinimum().catch(() => {}), RESIZE_PAUSE_MS).unref()
    },
  }
}
