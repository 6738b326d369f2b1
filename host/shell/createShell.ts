import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js"
import type { CrashClient, Dialogs, SecretBox, Shell, SystemOpen, UpdateClient } from "./shell.ts"

export interface ShellOptions {
  /** Folder of the built page; its `index.html` is what the main window shows. */
  readonly pageFolder: string
  /** The browser program to use instead of the first one that is found. */
  readonly browserPath?: string
  /** No window on any display: the same browser draws into memory. */
  readonly headless?: boolean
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
   * Answers `alert`, `confirm`, `prompt` and "Leave page?" of a page that nobody sits in front of; a text is what was
   * typed into a prompt. Without it a headless page gets yes to each. A real window asks its user.
   */
  readonly answerPageDialog?: (dialog: PageDialog) => boolean | string
}

export interface PageDialog {
  readonly type: "alert" | "confirm" | "prompt" | "beforeunload"
  readonly message: string
}

type Commands = ProtocolMapping.Commands

/** The shell with a door for tests: mouse, keys, screenshots and whatever else a driver asks of the main page. */
export interface TestShell extends Shell {
  /** Sends one command of the DevTools protocol to the main page; rejects when there is none. */
  devtools<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method]["paramsType"][0],
  ): Promise<Commands[Method]["returnType"]>
}

export function createShell(_options: ShellOptions): TestShell {
  throw new Error("The shell is being built.")
}
