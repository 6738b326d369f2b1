import { setTimeout as wait } from "node:timers/promises"
import type { HostResult } from "../../common/records/account.ts"
import type { Displays, MainWindow, Off, Rect, Windows } from "../shell/shell.ts"
import { MIN_SIZE } from "./mainWindow.ts"

const PANEL = { width: 440, maxHeight: 760, minWidth: 360, minHeight: 300, margin: 12 }
const RESTORING_MS = 200

/** The window as it was before it was folded into the panel. */
interface Unfolded {
  readonly bounds: Rect
  readonly isMaximized: boolean
}

/**
 * Folds the main window into a narrow panel that stays above other windows, while the agent works on the user's
 * desktop, and brings it back to where it was.
 */
export function createCompanion(windows: Windows, displays: Displays) {
  let companionRestore: Unfolded | null = null
  let stopWatchingPage: Off | undefined
  let lastChange: Promise<unknown> = Promise.resolve()

  async function fold(window: MainWindow): Promise<void> {
    // A page that is loaded again knows nothing of the panel, and would offer no way out of it.
    stopWatchingPage?.()
    stopWatchingPage = window.page?.onGone(() => void setCompanion(false))
    const isMaximized = await window.isMaximized()
    if (isMaximized) {
      // Only a restored window tells its own bounds, once the system has moved it there.
      await window.restore()
      await wait(RESTORING_MS)
    }
    companionRestore ??= { bounds: await window.bounds(), isMaximized }
    const workArea = await displays.workAreaFor(companionRestore.bounds)
    window.setMinimumSize(PANEL.minWidth, PANEL.minHeight)
    await window.setBounds(panelBounds(workArea, PANEL.width))
    // The system may not make a window that narrow; its right edge belongs beside the screen's all the same.
    const { width } = await window.bounds()
    if (width !== PANEL.width) await window.setBounds(panelBounds(workArea, width))
    await window.setAlwaysOnTop(true)
  }

  async function unfold(window: MainWindow): Promise<void> {
    stopWatchingPage?.()
    if (!companionRestore) return
    const { bounds, isMaximized } = companionRestore
    companionRestore = null
    await window.setAlwaysOnTop(false)
    window.setMinimumSize(MIN_SIZE.width, MIN_SIZE.height)
    await window.setBounds(bounds)
    if (isMaximized) await window.maximize()
  }

  async function change(on: boolean): Promise<HostResult<{ companion: boolean }>> {
    const window = windows.current()
    if (!window || window.destroyed) return { ok: false, error: "" }
    try {
      const bringFrontBack = await window.noteFront()
      await (on ? fold(window) : unfold(window))
      await bringFrontBack()
      return { ok: true, companion: on }
    } catch (error) {
      return { ok: false, error: (error as Error).message }
    }
  }

  /** One change after the other: the window takes a moment for each. */
  function setCompanion(on: boolean): Promise<HostResult<{ companion: boolean }>> {
    const next = lastChange.then(() => change(on))
    lastChange = next
    return next
  }

  return setCompanion
}

function panelBounds(workArea: Rect, width: number): Rect {
  return {
    x: workArea.x + workArea.width - width - PANEL.margin,
    y: workArea.y + PANEL.margin,
    width,
    height: Math.min(PANEL.maxHeight, workArea.height - 2 * PANEL.margin),
  }
}
