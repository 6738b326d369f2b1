import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import type { Displays, MainWindow, Rect, Windows } from "../shell/shell.ts"
import { register } from "./index.ts"
import { tileBounds } from "./mainWindow.ts"
import { openExternal } from "./openExternal.ts"
import { spellingLanguage } from "./spelling.ts"

const workArea = { x: 100, y: 20, width: 1600, height: 700 }

const windowsWith = (window: MainWindow | null): Windows => ({
  prepare() {},
  current: () => window,
  create: () => Promise.reject(new Error("This test opens no window.")),
})

/** A window that cannot be made narrower than `narrowest`, as some systems have it. */
function fakeWindow(narrowest: number) {
  const state = {
    bounds: { x: 5, y: 6, width: 1320, height: 860 },
    isMaximized: true,
    isOnTop: false,
    minWidth: 720,
    isInFront: false,
  }
  const change = (changed: Partial<typeof state>) => void Object.assign(state, changed)
  const window: Partial<MainWindow> = {
    destroyed: false,
    isMaximized: async () => state.isMaximized,
    // Some systems raise a window for that.
    maximize: async () => change({ isMaximized: true, isInFront: true }),
    restore: async () => change({ isMaximized: false, isInFront: true }),
    bounds: async () => (state.isMaximized ? workArea : state.bounds),
    setBounds: async (bounds: Rect) => change({ bounds: { ...bounds, width: Math.max(bounds.width, narrowest) } }),
    noteFront: async () => async () => change({ isInFront: false }),
    setMinimumSize: (minWidth) => change({ minWidth }),
    setAlwaysOnTop: async (isOnTop) => {
      change({ isOnTop })
      return true
    },
  }
  return { state, window: window as MainWindow }
}

for (const [width, x] of [
  [440, 1248],
  [508, 1180],
] as const) {
  test(`the window folds into a panel ${width} wide at the right, and comes back as it was`, async () => {
    const { state, window } = fakeWindow(width)
    const displays: Displays = { primaryWorkArea: async () => workArea, workAreaFor: async () => workArea }
    using fake = createFakeHost({ displays, windows: windowsWith(window) })
    register(fake.host, () => {})
    const before = structuredClone(state)

    assert.deepEqual(await fake.request("setCompanion", false), { ok: true, companion: false })
    assert.deepEqual(state, before)
    await Promise.all([fake.request("setCompanion", true), fake.request("setCompanion", true)])
    const bounds = { x, y: 32, width, height: 676 }
    assert.deepEqual(state, { bounds, isMaximized: false, isOnTop: true, minWidth: 360, isInFront: false })
    await fake.request("setCompanion", false)
    assert.deepEqual(state, before)
  })
}

test("without a window its controls do nothing", async () => {
  using fake = createFakeHost({ windows: windowsWith(null) })
  register(fake.host, () => {})
  fake.send("minimize")
  assert.isFalse(await fake.request("isMaximized"))
  assert.isFalse(((await fake.request("setCompanion", true)) as { ok: boolean }).ok)
})

test("a tile is half of the screen", () => {
  const odd = { x: 0, y: 0, width: 1601, height: 800 }
  assert.deepEqual(tileBounds("left", odd), { x: 0, y: 0, width: 800, height: 800 })
  assert.deepEqual(tileBounds("right", odd), { x: 801, y: 0, width: 800, height: 800 })
  const small = { x: 0, y: 0, width: 1280, height: 720 }
  assert.deepEqual(tileBounds("right", small), { x: 560, y: 0, width: 720, height: 720 })
})

const languages = [
  ["de-AT", "de"],
  ["en-GB", "en-GB"],
  ["pt", "pt-BR"],
  ["ja", "en-US"],
] as const

for (const [locale, expected] of languages) {
  test(`spelling for ${locale} is ${expected}`, () => {
    assert.equal(spellingLanguage(locale, ["de", "en-GB", "en-US", "pt-BR"]), expected)
  })
}

test("only web addresses are opened outside", async () => {
  const opened: string[] = []
  const system = { address: async (url: string) => opened.push(url) > 0, path: async () => false }
  using fake = createFakeHost({ system })
  assert.isTrue(await openExternal(fake.host, "HTTPS://example.org/"))
  for (const url of ["mailto:ada@example.org", "file:///etc/passwd", undefined]) {
    assert.isFalse(await openExternal(fake.host, url), url)
  }
  assert.deepEqual(opened, ["HTTPS://example.org/"])
})
