import { existsSync, readFileSync } from "node:fs"
import path from "node:path"
import { saveFailure } from "../files/saveFailure.ts"
import { shippedFile } from "../shippedFile.ts"
import { createBridge } from "./bridge/bridgeHost.ts"
import { OWN } from "./bridge/messages.ts"
import { findBrowsers } from "./browser/findBrowsers.ts"
import { endProcess } from "./endProcess.ts"
import { createHiddenPages } from "./hidden/hiddenPages.ts"
import { createLife } from "./life.ts"
import { createPaths, systemLocale } from "./paths.ts"
import { asJson, type Command, type CommandParams, type CommandResult, type Session } from "./protocol/connection.ts"
import { createSchemes } from "./requests/schemes.ts"
import type {
  CrashClient,
  Dialogs,
  PtyFacility,
  SecretBox,
  Shell,
  SystemOpen,
  UpdateClient,
  WindowOptions,
} from "./shell.ts"
import { createSpelling } from "./spelling.ts"
import { createCrashClient } from "./system/crashClient.ts"
import { createDialogs } from "./system/dialogs/index.ts"
import { createDisplays } from "./system/displays.ts"
import { loadPty } from "./system/pty.ts"
import { createSecretBox } from "./system/secretBox.ts"
import { systemOpen } from "./system/systemOpen.ts"
import { createUpdateClient } from "./system/updateClient.ts"
import { type ControlledWindow, createMainWindow } from "./window/mainWindow.ts"
import { answerPageDialogs, type PageDialogAnswer } from "./window/pageDialogs.ts"
import { createPageSite } from "./window/pageSite.ts"
import { createWindowBrowser } from "./window/windowBrowser.ts"

export interface ShellOptions {
  /** Folder of the built page; its `index.html` is what the main window shows. */
  readonly pageFolder: string
  /** The browser program to use instead of the first one that is found. */
  readonly browserPath?: string
  /** No window on any display: the same browser draws into memory. */
  readonly headless?: boolean
  /** A window that shows only what tests bring may go without the browser's sandbox, as a headless one may. */
  readonly mayLackSandbox?: boolean
  /** Further flags for the window's browser. */
  readonly windowFlags?: readonly string[]
  /** Timers run at full pace while the window is hidden. */
  readonly fullPace?: boolean
  /** The page comes from the development server, and developer tools may be opened. */
  readonly development?: boolean

  // What would reach the person or the computer around the application; tests put their own in its place.
  readonly dialogs?: Dialogs
  readonly system?: SystemOpen
  readonly secrets?: SecretBox
  readonly updates?: UpdateClient | null
  readonly crash?: CrashClient
  /**
   * Answers `alert`, `confirm`, `prompt` and "Leave page?" of a headless page; a text is what was typed into a prompt.
   * Without it the answer is yes. A real window asks its user.
   */
  readonly answerPageDialog?: PageDialogAnswer
  /** The script that runs before the page's own, when it is not shipped beside the host. */
  readonly pageScript?: string
  /** Ends this process when everything else has ended. */
  readonly exit?: (code: number) => unknown
}

/** The shell with a door for tests: mouse, keys, screenshots and whatever else a driver asks of the main page. */
export interface TestShell extends Shell {
  /** Sends one command of the DevTools protocol to the main page; rejects when there is none. */
  devtools<Method extends Command>(method: Method, params?: CommandParams<Method>[0]): Promise<CommandResult<Method>>
}

/** A window that nobody sees draws nothing. */
const DRAWN_WITHIN_MS = 5_000

/** What the packing step leaves beside the application. */
interface Packing {
  /** The https address that names the newest version. */
  readonly feed?: string
}

export function createShell(options: ShellOptions): TestShell {
  const { headless = false, fullPace = false, development = false, exit = endProcess } = options
  const paths = createPaths()
  const locale = systemLocale()
  const packing = readJson<Packing>(path.join(paths.app(), "packing.json"))
  const version = readJson<{ version?: string }>(path.join(paths.app(), "package.json"))?.version ?? "0.0.0"

  const ownCrash = options.crash ? null : createCrashClient()
  const crash = options.crash ?? (ownCrash as CrashClient)
  const secrets = options.secrets ?? createSecretBox()
  const spelling = createSpelling()
  const schemes = createSchemes()
  const bridge = createBridge(() => window?.page ?? null)
  let window: ControlledWindow | null = null
  let pty: { readonly facility: PtyFacility | null } | undefined
  let mainSession: Session | null = null

  const startOptions = () => ({
    programs: findBrowsers(options.browserPath, process.platform, process.env),
    userData: paths.userData(),
    locale,
    mayLackSandbox: options.mayLackSandbox ?? headless,
  })
  const hidden = createHiddenPages({ startOptions, schemes })
  const windowBrowser = createWindowBrowser({
    startOptions,
    spellingLanguage: () => spelling.language,
    script: () => ({
      text: options.pageScript ?? readFileSync(shippedFile("pageScript.js"), "utf8"),
      platform: process.platform,
      development,
    }),
    headless,
    flags: options.windowFlags ?? [],
    fullPace,
    development,
    bridge,
    schemes,
    site: createPageSite({ pageFolder: options.pageFolder, development, crash }),
    onCrashed: () => life.fail("The browser that draws the window has ended unexpectedly."),
  })

  const life = createLife({
    description: { version, locale, packaged: packing !== null },
    setName: paths.setName,
    prepare: secrets.prepare,
    async closeWindow() {
      const isClosed = (await window?.close()) ?? true
      if (isClosed) await bridge.finishRecent()
      return isClosed
    },
    async end() {
      await Promise.all([windowBrowser.close(), hidden.close(), ownCrash?.flush()])
      await ownUpdates?.installOnQuit()
    },
    exit,
  })
  const ownUpdates =
    options.updates === undefined && packing?.feed
      ? createUpdateClient({
          feed: packing.feed,
          version,
          applicationFolder: paths.app(),
          scratchFolder: () => path.join(paths.userData(), "updates"),
          quit: life.quit,
        })
      : null

  async function openWindow(wanted: WindowOptions): Promise<ControlledWindow> {
    const { minWidth, minHeight, bounds, width, height } = wanted
    const size = {
      width: Math.max(bounds?.width ?? width, minWidth),
      height: Math.max(bounds?.height ?? height, minHeight),
    }
    const page = await windowBrowser.open({ ...size, icon: wanted.icon, openOutside: wanted.openOutside })
    const { pid } = await windowBrowser.running()
    const opened = createMainWindow(page, pid, wanted)
    window = opened
    mainSession = page.session
    if (headless) answerPageDialogs(page.session, options.answerPageDialog)
    page.onDrawn(life.noteDrawn)
    setTimeout(life.noteDrawn, DRAWN_WITHIN_MS).unref()
    opened.onCrashed((reason) => ownCrash?.pageCrashed(reason))
    opened.onClosed(() => {
      window = null
      mainSession = null
      life.noteWindowClosed()
    })
    bridge.handle(OWN.filePaths, ([key, count]) => page.pathsOfHeldFiles(key as string, count as number))
    bridge.listen(OWN.resized, opened.noteResize)
    bridge.listen(OWN.reload, ([skipCache]) => opened.reload({ skipCache: skipCache === true }))
    bridge.listen(OWN.openOutside, ([address]) => wanted.openOutside(address as string))
    if (bounds) await opened.setBounds(bounds)
    return opened
  }

  return {
    life,
    paths: { ...paths, browser: () => startOptions().programs[0] ?? null },
    spelling,
    schemes,
    bridge,
    windows: {
      prepare() {
        // Whoever opens the window hears of a failure.
        windowBrowser.running().catch(() => {})
      },
      async create(wanted) {
        try {
          return await openWindow(wanted)
        } catch (error) {
          // Without its window the application is of no use to anybody.
          console.error(saveFailure(error))
          await exit(1)
          throw error
        }
      },
      current: () => window,
    },
    hidden,
    displays: createDisplays(async () => (await windowBrowser.running()).browser),
    dialogs:
      options.dialogs ??
      createDialogs({
        mainPage: () => (headless ? null : mainSession), // nobody sits in front of a headless page
        scratchFolder: () => path.join(paths.userData(), "dialogs"),
      }),
    system: options.system ?? systemOpen,
    secrets,
    get pty() {
      pty ??= { facility: loadPty() }
      return pty.facility
    },
    updates: options.updates === undefined ? ownUpdates : options.updates,
    crash,
    async devtools<Method extends Command>(method: Method, params?: CommandParams<Method>[0]) {
      if (!mainSession) throw new Error("There is no main page.")
      return asJson(await mainSession.send(method, ...([params] as CommandParams<Method>)))
    },
  }
}

/** Null: there is no such file. */
function readJson<T>(file: string): T | null {
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as T) : null
}
