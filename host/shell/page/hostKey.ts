import { shortcutKey } from "../../../common/shortcutKey.ts"

export interface KeyPress {
  readonly key: string
  /** Its place on the keyboard. */
  readonly code: string
  readonly ctrl: boolean
  readonly meta: boolean
  readonly alt: boolean
  readonly shift: boolean
}

export type HostKey = "swallow" | "reload" | "reloadSkipCache" | "zoom" | null

/** What the application itself does with a key, before the page sees it. Null: the key is the page's. */
export function hostKey(press: KeyPress, platform: string, development: boolean): HostKey {
  const { ctrl, meta, alt, shift } = press
  const name = nameOf(press)
  const isCommand = (ctrl || (platform === "darwin" && meta)) && !alt
  if (!development && (name === "f12" || (isCommand && shift && /^[ijc]$/.test(name)))) return "swallow"
  if (name === "f5" || (isCommand && name === "r")) return shift ? "reloadSkipCache" : "reload"
  if (isCommand && ["=", "+", "add", "-", "_", "subtract", "0"].includes(name)) return "zoom"
  return null
}

const nameOf = ({ key, code, shift }: KeyPress) => shortcutKey({ key, code, shiftKey: shift })

const TEXT_KEYS = /^([acvxyz]|arrow.*|home|end|backspace|delete|insert|enter|control|meta|shift|alt)$/

/**
 * Whether the browser around the page would act on a key: open a window, close ours, print, search. What is left to it
 * edits text. `altGraph`: the key that types further characters, which reports itself as Ctrl with Alt.
 */
export function isBrowserShortcut(press: KeyPress, altGraph: boolean, platform: string, development: boolean): boolean {
  const { ctrl, meta, alt, shift } = press
  const name = nameOf(press)
  if (altGraph) return false
  if (development && (name === "f12" || (ctrl && shift && /^[ijc]$/.test(name)))) return false
  if (shift && !ctrl && !alt && name === "f10") return false // the context menu
  if (/^f\d+$/.test(name)) return true
  if (shift && name === "escape") return true
  if (ctrl && shift && name === "delete") return true
  if (platform === "darwin") return (meta && !/^[qhm]$/.test(name) && !TEXT_KEYS.test(name)) || (ctrl && name === "tab")
  if (alt && !ctrl) return /^([a-z]|arrowleft|arrowright|home)$/.test(name)
  return ctrl && !TEXT_KEYS.test(name)
}
