import type { Protocol } from "devtools-protocol"

type KeyEvent = Protocol.Input.DispatchKeyEventRequest

const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const

/** Key codes of the keys that write nothing, and what those that do act on their own write. */
const NAMED: Readonly<Record<string, readonly [code: number, text?: string]>> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, "\r"],
  Escape: [27],
  " ": [32, " "],
  PageUp: [33],
  PageDown: [34],
  End: [35],
  Home: [36],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, [112 + index]])),
}

/** The events of one key, such as "Enter", "a" or "Control+Shift+K". */
export function keyEvents(combination: string): readonly [down: KeyEvent, up: KeyEvent] {
  const parts = combination === "+" ? ["+"] : combination.split("+")
  const key = parts.pop() ?? ""
  const modifiers = parts.reduce((sum, name) => sum + (MODIFIERS[name as keyof typeof MODIFIERS] ?? 0), 0)
  // Signs have codes of their own: that of "." as a letter would be the Delete key.
  const [windowsVirtualKeyCode, text] = NAMED[key] ?? [
    /^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0,
    key,
  ]
  const writes = (modifiers & ~MODIFIERS.Shift) === 0 ? text : undefined
  const common = { key, modifiers, windowsVirtualKeyCode, code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : "" }
  return [
    { ...common, type: writes ? "keyDown" : "rawKeyDown", text: writes },
    { ...common, type: "keyUp" },
  ]
}
