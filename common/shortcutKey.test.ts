import { assert, test } from "vitest"
import { shortcutKey } from "./shortcutKey.ts"

const cases = [
  ["an English keyboard", "c", "KeyC", "c"],
  ["Caps Lock", "K", "KeyK", "k"],
  ["Russian", "с", "KeyC", "c"],
  ["Greek", "ψ", "KeyC", "c"],
  ["Hebrew", "ב", "KeyC", "c"],
  ["Hebrew, where a letter's key types a sign", "'", "KeyW", "w"],
  ["Arabic", "ؤ", "KeyC", "c"],
  ["Arabic, where a key types two letters", "لا", "KeyB", "b"],
  ["Arabic digits", "١", "Digit1", "1"],
  ["Japanese kana", "そ", "KeyC", "c"],
  ["French, by the letter", "a", "KeyQ", "a"],
  ["French digits", "&", "Digit1", "1"],
  ["French, the sign that zooms", "-", "Digit6", "-"],
  ["Dvorak, by the letter", "c", "KeyI", "c"],
  ["Dvorak, where a letter's key types a sign", "'", "KeyQ", "'"],
  ["German", "ö", "Semicolon", "ö"],
  ["a key without a character", "ArrowLeft", "ArrowLeft", "arrowleft"],
  ["a test driver, which names no place", "r", "", "r"],
] as const

for (const [layout, key, code, expected] of cases) {
  test(`${layout}: "${key}" is ${expected}`, () => assert.equal(shortcutKey({ key, code }), expected))
}
