import { assert, describe, test } from "vitest"
import { hostKey, isBrowserShortcut, type KeyPress } from "./hostKey.ts"

/** "Ctrl+Shift+I" as the press of a key. */
function press(keys: string): KeyPress {
  const parts = keys.split(/\+(?=.)/)
  const has = (name: string) => parts.slice(0, -1).includes(name)
  const key = parts.at(-1) ?? ""
  return { key, code: "", ctrl: has("Ctrl"), meta: has("Cmd"), alt: has("Alt"), shift: has("Shift") }
}

describe("keys of the application", () => {
  const cases = [
    ["Shift+F12", "swallow"],
    ["Ctrl+Shift+I", "swallow"],
    ["Ctrl+Shift+j", "swallow"],
    ["Ctrl+Alt+Shift+I", null],
    ["Ctrl+j", null],
    ["Alt+F5", "reload"],
    ["Shift+F5", "reloadSkipCache"],
    ["Ctrl+r", "reload"],
    ["Ctrl+Shift+R", "reloadSkipCache"],
    ["Ctrl+Alt+r", null],
    ["Cmd+r", null],
    ["Ctrl++", "zoom"],
    ["Ctrl+-", "zoom"],
    ["Ctrl+0", "zoom"],
    ["Ctrl+Alt+0", null],
    ["0", null],
  ] as const
  for (const [keys, expected] of cases) {
    test(`${keys} on Linux: ${expected}`, () => assert.equal(hostKey(press(keys), "linux", false), expected))
  }

  test("Cmd counts as Ctrl on macOS", () => assert.equal(hostKey(press("Cmd+r"), "darwin", false), "reload"))
  test("developers get their tools", () => assert.isNull(hostKey(press("F12"), "linux", true)))
})

describe("keys that the browser would act on", () => {
  const shortcuts =
    "Ctrl+t Ctrl+w Ctrl+Shift+T Ctrl+p Ctrl+Tab Ctrl+1 Ctrl+F4 Ctrl+Shift+Delete Shift+Escape F1 F11 Alt+ArrowLeft Alt+Home Alt+f"
  const forText =
    "a Enter Tab Escape Ctrl+a Ctrl+c Ctrl+Shift+V Ctrl+x Ctrl+Z Ctrl+ArrowLeft Ctrl+Backspace Ctrl+Shift+End Shift+Delete Alt+1"
  for (const [keys, expected] of [
    [shortcuts, true],
    [forText, false],
  ] as const) {
    test(expected ? "are taken from it" : "do not include those that edit text", () => {
      const wrong = keys.split(" ").filter((key) => isBrowserShortcut(press(key), false, "linux", false) !== expected)
      assert.deepEqual(wrong, [])
    })
  }

  test("text is edited and the page reloaded with a Russian keyboard too", () => {
    const russian = (key: string, code: string) => ({ ...press(`Ctrl+${key}`), code })
    assert.isFalse(isBrowserShortcut(russian("с", "KeyC"), false, "linux", false))
    assert.isTrue(isBrowserShortcut(russian("е", "KeyT"), false, "linux", false))
    assert.equal(hostKey(russian("к", "KeyR"), "linux", false), "reload")
  })

  test("AltGr and Option type letters", () => {
    assert.isFalse(isBrowserShortcut(press("Ctrl+Alt+q"), true, "win32", false))
    assert.isFalse(isBrowserShortcut(press("Alt+l"), false, "darwin", false))
    assert.isFalse(isBrowserShortcut(press("Cmd+q"), false, "darwin", false))
    assert.isTrue(isBrowserShortcut(press("Cmd+w"), false, "darwin", false))
  })
})
