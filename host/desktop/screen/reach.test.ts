import { assert, test } from "vitest"
import type { JsonRecord } from "../../../common/json.ts"
import { openForm } from "../../../test/desktop/form.ts"
import { colours, openDesktop } from "../testDesktop.ts"

const mouse = { allow_mouse: true }

test("a step touches only the program that it really reaches, if that is allowed", async (context) => {
  const { display, opened, ask, act, done, read, travel } = await openDesktop(context)
  const { Done } = await read("Travel")
  const bank = await openForm(display, "bank", "Bank portal", 600)
  const apps = async (actions: readonly object[], window?: string) =>
    ((await ask("resolve", { actions, window })).apps as JsonRecord[]).map(({ process }) => process)
  const passing = [
    [{ type: "click", mark: Done?.n }, "travel"],
    [{ type: "drag", x: 700, y: 200, to_mark: Done?.n }, "travel"],
    [{ type: "open", path: "xdotool" }, "xdotool"],
  ] as const
  for (const [step, program] of passing) {
    assert.include(await apps([step], "Bank"), program)
    const [result] = await act([step], { ...mouse, window: "Bank", apps: ["bank"] })
    assert.include(result?.error, `has not allowed ${program}`)
  }
  const beside = await act([{ type: "click", x: Done?.x, y: Done?.y }], { ...mouse, window: "Bank" })
  assert.include(beside[0]?.error, 'lies outside "Bank portal"')
  const file = { type: "open", path: "/etc/passwd" }
  assert.lengthOf(await apps([file], "zzz"), 1)
  assert.include((await act([file], { apps: [] }))[0]?.error, "has not allowed")
  assert.deepEqual([opened, travel.said], [[], []])

  // Another window comes to the front while the user is asked.
  const typing = [{ type: "type", name: "City", text: "asked", submit: true, mode: "foreground" }]
  await display.run("xdotool", "windowactivate", "--sync", travel.hwnd)
  assert.deepEqual(await apps(typing), ["travel"])
  await display.run("xdotool", "windowactivate", "--sync", bank.hwnd)
  await done(typing, { ...mouse, apps: ["bank", "travel"] })
  assert.deepEqual([travel.said, bank.said], [["entered asked"], []])
})

test("a saved password goes into its own window's password box, and comes back by no road", async (context) => {
  const { display, host, ask, act, done, read, travel } = await openDesktop(context)
  const password = "tr0ub4dor&33"
  await host.request("secrets.save", { name: "bank", value: password, scope: "Bank portal" })
  const bank = await openForm(display, "bank", "Bank portal", 600)
  await read("Bank")
  const secret = { type: "set_value", text: "{{secret:bank}}", submit: true }
  const refusal = async (step: object) => (await act([{ ...secret, ...step }], { ...mouse, window: "Bank" }))[0]?.error
  assert.include(await refusal({ mark: (await read("Travel")).Code?.n }), "is only used on Bank portal")
  assert.include(await refusal({ name: "City" }), "only into a password box")
  assert.include(await refusal({ name: "City", mode: "foreground" }), "only into a password box")
  assert.include(await refusal({ name: "Code", type: "copy" }), "cannot be copied")
  assert.include(await refusal({ name: "Level" }), "only into a password box")

  // One sign less, and nothing recognises it.
  const show = { type: "toggle", name: "Show code" }
  const shorten = [{ type: "press", name: "Code", key: "End" }, { type: "press", key: "BackSpace" }, show]
  await done([{ ...secret, name: "Code", mode: "foreground" }, ...shorten], { ...mouse, window: "Bank" })
  assert.deepEqual([travel.said, bank.said], [[], [`code ${password}`]])
  const { Code } = await read("Bank")
  assert.notInclude(JSON.stringify(Code), "tr0")
  for (const step of [{ type: "copy" }, { type: "press", key: "Ctrl+C" }, { type: "middle_click", window: "Travel" }]) {
    assert.include(await refusal({ name: "Code", ...step }), '"Code" shows a saved password')
  }
  assert.equal(await colours(display, await ask("screenshot", { marks: false }), Code!), "333333")

  // A program may show it elsewhere, and across the place where a text is cut.
  const padding = `data:${"x".repeat(190)}`
  const results = await done(
    [
      show,
      { type: "set_value", name: "City", text: padding + password },
      { type: "copy", name: "City", max_chars: padding.length + 11 },
      { type: "press", name: "City", key: "End" },
      { type: "press", key: "Shift+Left", repeat: 5 },
      { type: "copy" },
    ],
    { ...mouse, window: "Bank" },
  )
  const { City } = await read("Bank")
  assert.notMatch(JSON.stringify([results, City]), /tr0|&33/)
  assert.equal(await colours(display, await ask("screenshot", { marks: false }), City!), "333333")
})

test("before its user is asked, a step's button is read off its program, also by its place in an open menu", async (context) => {
  const { act, ask, read } = await openDesktop(context)
  const { City, Delete } = await read("Travel")
  const at = ({ x, y } = Delete!) => ({ type: "click", x, y })
  const named = async (...actions: readonly object[]) => (await ask("resolve", { actions })).controls
  const button = { label: "Delete", kind: "button" }
  assert.deepEqual(
    await named(at(), { type: "click", name_contains: "elet" }, { type: "click", mark: Delete?.n }, at(City)),
    [button, button, button, { label: "City", kind: "field" }],
  )
  await act([{ type: "click", name: "File", mode: "foreground" }], { allow_mouse: true })
  const { marks } = await ask("screenshot")
  assert.deepEqual(await named(at(marks?.find(({ name }) => name === "Erase all"))), [
    { label: "Erase all", kind: "button" },
  ])
})
