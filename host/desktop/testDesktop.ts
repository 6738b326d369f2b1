import { assert, onTestFinished, type TestContext, vi } from "vitest"
import type { JsonRecord } from "../../common/json.ts"
import type { DesktopActResult, DesktopCapture, DesktopControl } from "../../common/records/desktop.ts"
import { DESKTOP_PACKAGES, openForm } from "../../test/desktop/form.ts"
import { type Display, startDisplay } from "../../test/display.ts"
import { createFakeHost } from "../../test/fakeHost.ts"
import { needs } from "../../test/needs.ts"
import { register as registerCredentials } from "../credentials/index.ts"
import type { Shell } from "../shell/shell.ts"
import { register } from "./index.ts"

type Answer = DesktopActResult & DesktopCapture & JsonRecord & { readonly elements: readonly DesktopControl[] }

/** A real desktop with the program "travel" in front. */
export async function openDesktop(context: TestContext, shell: Partial<Shell> = {}) {
  needs(context, DESKTOP_PACKAGES)
  const display = await startDisplay()
  for (const [name, value] of Object.entries({ ...display.env, HOME: display.folder })) vi.stubEnv(name, value)
  const opened: string[] = []
  const host = createFakeHost({
    system: { address: async () => true, path: async (path) => opened.push(path) > 0 },
    ...shell,
  })
  onTestFinished(async () => {
    await host.quit()
    host[Symbol.dispose]()
    await display.close()
    vi.unstubAllEnvs()
  })
  registerCredentials(host.host)
  const runtime = register(host.host)
  await host.ready()
  const ask = (name: string, options = {}) => host.request(`desktop.${name}`, options) as Promise<Answer>
  const act = async (actions: readonly object[], options = {}) => {
    const answer = await ask("act", { actions, screenshot: false, ...options })
    assert.isUndefined(answer.error)
    return answer.results
  }
  const done = async (actions: readonly object[], options = {}) => {
    const results = await act(actions, options)
    assert.isTrue(
      results.every(({ ok }) => ok),
      JSON.stringify(results.map(({ action, ok, error }) => error ?? `${action}: ${ok}`)),
    )
    return results
  }
  const read = (window: string, options = {}) =>
    // A program tells of its controls a moment after its window has come.
    vi.waitFor(async () => {
      const { elements, error } = await ask("elements", { window, ...options })
      assert.isNotEmpty(elements, String(error))
      return Object.fromEntries(elements.map((control) => [control.name, control]))
    }, 20_000)
  const travel = await openForm(display, "travel", "Travel form", 40, "#00ff00")
  await read("Travel")
  return { display, host, runtime, opened, ask, act, done, read, travel }
}

/** The colours of a picture at points of the screen, as "ff0000". */
export function colours(display: Display, { screenshot, area }: DesktopCapture, ...points: { x: number; y: number }[]) {
  const code = `import base64, cairo, io, sys
picture = cairo.ImageSurface.create_from_png(io.BytesIO(base64.b64decode(sys.argv[1])))
for x, y in eval(sys.argv[2]): print(bytes(picture.get_data()[y * picture.get_stride() + x * 4:][2::-1]).hex())`
  const places = JSON.stringify(points.map(({ x, y }) => [x - area[0], y - area[1]]))
  return display.run("/usr/bin/python3", "-c", code, screenshot.split(",")[1]!, places)
}
