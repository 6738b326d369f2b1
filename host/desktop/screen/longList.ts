import { assert, type TestContext, vi } from "vitest"
import { openDesktop } from "../testDesktop.ts"

/** A list longer than its window, of which only the rows in sight may be marked and pressed. */
export async function tryLongList(context: TestContext, program: string): Promise<void> {
  const { display, ask, act, done, read } = await openDesktop(context)
  display.start("/usr/bin/python3", "-c", program)
  await display.window("Long list")
  await read("Long")
  const first = { type: "click", name: "Row 1", window: "Long", mode: "foreground" }
  await done([first, { type: "scroll", window: "Long", amount: 10 }], { allow_mouse: true })
  await vi.waitFor(async () => {
    const { marks } = await ask("screenshot", { window: "Long" })
    const names = marks!.map((mark) => mark.name)
    assert.include(names, "Close")
    assert.notInclude(names, "Row 1")
    assert.notInclude(names, "Row 59")
    assert.isAbove(names.filter((row) => row.startsWith("Row")).length, 3)
  }, 20_000)
  assert.include((await act([first], { allow_mouse: true }))[0]?.error, "is scrolled out of sight")
  const { marks } = await ask("screenshot", { window: "Long" })
  const shown = marks!.filter((mark) => mark.name.startsWith("Row"))
  await done([{ ...first, name: shown[1]!.name }], { allow_mouse: true })
}
