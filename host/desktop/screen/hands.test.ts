import { assert, test, vi } from "vitest"
import { openForm } from "../../../test/desktop/form.ts"
import { needs } from "../../../test/needs.ts"
import { openDesktop } from "../testDesktop.ts"

const mouse = { allow_mouse: true }
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)

test("real keys and clicks arrive as they were meant", async (context) => {
  const { display, done, read, travel } = await openDesktop(context)
  const long = "\nGröße und Gewicht: 6000 ".repeat(240)
  await display.run("setxkbmap", "-layout", "ru,us")
  await display.run("xdotool", "key", "Caps_Lock")
  const results = await done(
    [
      { type: "click", name: "City" },
      { type: "click", name: "City" },
      { type: "type", text: "wrong" },
      { type: "press", key: "Ctrl+A" },
      { type: "press", key: "K" },
      { type: "type", text: "öln → 東京 A!", submit: true },
      { type: "press", key: "Escape" },
      { type: "paste", name: "Notes", text: long, mode: "foreground" },
      { type: "copy", name: "Notes", all: true },
      { type: "press", key: "Shift+Left", repeat: 5 },
      { type: "copy" },
      { type: "copy", mode: "foreground" },
    ],
    mouse,
  )
  assert.deepEqual(travel.said, ["entered Köln → 東京 A!"])
  assert.deepEqual(
    results.flatMap(({ text }) => text ?? []),
    [long, "6000 ", "6000 "],
  )
  const { x = 0, y = 0 } = (await read("Travel")).Done ?? {}
  await done([{ type: "drag", x, y, to_x: x + 30, to_y: y }], mouse)
  await eventually(() => assert.sameMembers(travel.said.slice(1), ["down", "up", "done"]))

  await openForm(display, "soffice", "Towns - LibreOffice Calc", 600)
  await read("Towns")
  await done([{ type: "type", name: "Street", text: "Bern", mode: "foreground" }], { ...mouse, window: "Towns" })
  assert.equal((await read("Towns")).Street?.value, "Bern")
})

test("nothing is pressed at the screen's edge for what lies beyond it, and a copy ends no job", async (context) => {
  needs(context, ["xterm"])
  const { display, act, read, travel } = await openDesktop(context)
  await display.run("xdotool", "windowmove", "--sync", travel.hwnd, "1140", "100")
  const { Done } = await read("Travel")
  for (const step of [
    { name: "Done", mode: "foreground" },
    { x: Done?.x, y: Done?.y },
  ]) {
    assert.include((await act([{ type: "click", ...step }], mouse))[0]?.error, "lies outside the screen")
  }
  assert.isEmpty(travel.said)

  const job = display.start("xterm", "-T", "Long job", "-e", "sleep", "1000")
  await display.window("Long job")
  assert.include((await act([{ type: "copy" }], { ...mouse, window: "Long job" }))[0]?.error, "Ctrl+C would end")
  assert.isNull(job.exitCode)
})

test("an open menu gets only what is meant for it, also where its program tells nothing of its entries", async (context) => {
  const { act, done, read } = await openDesktop(context)
  const missed = async () => (await act([{ type: "click", name: "Select All" }], mouse))[0]?.error
  await done([{ type: "right_click", name: "City" }], mouse)
  await done([{ type: "press", key: "Down" }], mouse)
  assert.include(await missed(), "of its open menu can be clicked by x and y")
  await done([{ type: "type", text: "Delft" }], mouse)
  assert.notInclude(await missed(), "open menu")
  assert.equal((await read("Travel")).City?.value, "Delft")
})

test.for([
  ["Esc", ["key", "Escape"], true],
  ["any other key", ["key", "x"], undefined],
  ["the mouse", ["mousemove_relative", "300", "300"], true],
] as const)("%s stops the steps under the pill, and no button stays down", async ([, hand, refused], context) => {
  const { display, act, travel } = await openDesktop(context)
  const pills = () => display.run("xdotool", "search", "--onlyvisible", "--name", "using your mouse").catch(() => "")
  const steps = [
    { type: "mouse_down", name: "Done" },
    { type: "wait", ms: 30_000 },
    { type: "type", text: "late" },
  ]
  const running = act(steps, mouse)
  await eventually(() => assert.include(travel.said, "down"))
  assert.isNotEmpty(await pills())
  await display.run("xdotool", ...hand)
  const results = await running
  assert.deepEqual(
    results.flatMap((result) => (result.halted ? [result.refused] : [])),
    [refused],
  )
  assert.isTrue(results[2]?.skipped)
  await eventually(() => assert.include(travel.said, "up"))
  assert.isEmpty(await pills())
})
