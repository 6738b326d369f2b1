import type { Session } from "../../protocol/connection.ts"
import type { Dialogs } from "../../shell.ts"
import { browserDialogs } from "./browser.ts"
import { linuxDialogs } from "./linux.ts"
import { macDialogs } from "./mac.ts"
import { windowsDialogs } from "./windows.ts"

export interface DialogParts {
  /** Null without a main window. */
  mainPage(): Session | null
  /** A folder for small files that belong to a dialog. */
  scratchFolder(): string
}

/** A dialog of the system. Undefined: this computer cannot show it. */
export interface SystemDialogs {
  openFiles(options: Parameters<Dialogs["openFiles"]>[0]): Promise<string[] | undefined>
  openFolder(title: string): Promise<string | null | undefined>
  saveFile(options: Parameters<Dialogs["saveFile"]>[0]): Promise<string | null | undefined>
}

/** The system's own file dialogs, or the browser's where there are none. While one is open, no other opens. */
export function createDialogs(parts: DialogParts): Dialogs {
  const system = systemDialogs(parts)
  let isOpen = false

  async function show<T>(cancelled: T, ask: (page: Session) => Promise<T>): Promise<T> {
    const page = parts.mainPage()
    if (!page || isOpen) return cancelled
    isOpen = true
    try {
      return await ask(page)
    } catch {
      return cancelled // the window has closed under its dialog
    } finally {
      isOpen = false
    }
  }

  return {
    openFiles: (options) =>
      show([], async (page) => (await system.openFiles(options)) ?? browserDialogs(page).openFiles(options)),
    openFolder: ({ title = "Choose a folder" } = {}) =>
      show(null, async (page) => {
        const answer = await system.openFolder(title)
        return answer === undefined ? browserDialogs(page).openFolder({ title }) : answer
      }),
    saveFile: (options) =>
      show(null, async (page) => {
        const answer = await system.saveFile(options)
        return answer === undefined ? browserDialogs(page).saveFile(options) : answer
      }),
  }
}

function systemDialogs({ scratchFolder }: DialogParts): SystemDialogs {
  if (process.platform === "win32") return windowsDialogs
  return process.platform === "darwin" ? macDialogs : linuxDialogs(scratchFolder)
}
