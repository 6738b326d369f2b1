/** A key as the browser reports it: what it types, and its place on the keyboard. */
export interface PressedKey {
  readonly key: string
  readonly code: string
  readonly shiftKey?: boolean
}

const LATIN = /^[\p{ASCII}\p{Script=Latin}\p{Script=Common}]+$/u
const ZOOM_KEYS = /^[-+=_]$/

/**
 * The key that a shortcut names, in lower case: "c" wherever somebody presses Ctrl+C, with Caps Lock on as well. A Latin
 * keyboard says it by the letter, wherever that lies. A Russian or an Arabic one has no such letter: there the place says
 * it. So it does in the row of digits, where French keyboards type other characters.
 */
export function shortcutKey({ key, code, shiftKey = false }: PressedKey): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase()
  const digit = /^Digit(\d)$/.exec(code)?.[1]
  if (letter && (!LATIN.test(key) || isHebrew(letter, key))) return letter
  if (digit && !shiftKey && !/^[a-z\d]$/i.test(key) && !ZOOM_KEYS.test(key)) return digit
  return key.toLowerCase()
}

/** Two of its letter keys type signs that Latin keyboards have too, but in other places. */
const isHebrew = (letter: string, key: string) => (letter === "q" && key === "/") || (letter === "w" && key === "'")
