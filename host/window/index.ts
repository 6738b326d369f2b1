/**
 * The main window: its place and shape, and its controls in the title bar. Start with mainWindow.ts.
 */
import type { Host } from "../host.ts"
import type { MainWindow } from "../shell/shell.ts"
import { createCompanion } from "./companion.ts"
import { createWindow } from "./mainWindow.ts"
import { openExternal } from "./openExternal.ts"

/** `onOpened` hears when the first window has its page. */
export function register(host: Host, onOpened: () => void): void {
  const { life, windows, displays } = host.shell

  const onWindow = (act: (window: MainWindow) => Promise<unknown>) => () => {
    const window = windows.current()
    // Nobody waits for the outcome: the user sees whether the window moved.
    if (window) void act(window).catch(() => {})
  }

  host.listen(
    "minimize",
    onWindow((window) => window.minimize()),
  )
  host.listen(
    "toggleMaximize",
    onWindow(async (window) => window.isMaximized().then((on) => (on ? window.restore() : window.maximize()))),
  )
  host.listen(
    "close",
    onWindow((window) => window.close()),
  )
  host.handle(
    "isMaximized",
    async () =>
      (await windows
        .current()
        ?.isMaximized()
        .catch(() => false)) ?? false,
  )
  host.handle("setCompanion", createCompanion(windows, displays))
  host.handle("openExternal", (url) => openExternal(host, url))
  host.handle("appProfile", () => ({ profile: host.launch.profile, dev: host.launch.isDev }))
  host.fact("isDesktop", () => true)
  host.fact("platform", () => life.platform)

  host.onReady(() => createWindow(host).then(onOpened))
  life.onActivate(() => void (windows.current() ?? createWindow(host)))
  life.onAllWindowsClosed(() => {
    if (life.platform !== "darwin" || !life.canReopen) void life.quit()
  })
}
