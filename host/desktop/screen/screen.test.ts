import { assert, test, vi } from "vitest"
import type { JsonRecord } from "../../../common/json.ts"
import type { DesktopCapture } from "../../../common/records/desktop.ts"
import { openForm } from "../../../test/desktop/form.ts"
import type { Display } from "../../../test/display.ts"
import { needs } from "../../../test/needs.ts"
import { openDesktop } from "../testDesktop.ts"
import { keyNames } from "./keyNames.ts"

test.each([
  ["Ctrl+S", "Control_L s"],
  ["S", "S"],
  ["cmd + Shift + ArrowLeft", "Super_L Shift_L Left"],
  ["+", "+"],
  ["Ctrl++", "Control_L +"],
  ["f5", "F5"],
])("%s is %s to the X server", (chord, names) => assert.equal(keyNames(chord).join(" "), names))

const mouse = { allow_mouse: true }
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)

test("a form is filled in while the user keeps the mouse, and only what was done is ok", async (context) => {
  const { display, ask, act, done, read, travel } = await openDesktop(context)
  await done([
    { type: "type", name: "City", text: "Zürich" },
    { type: "type", name: "City", text: " HB", submit: true },
    { type: "toggle", name_contains: "show" },
    { type: "select", name: "Size", text: "large" },
    { type: "click", automation_id: "finish" },
  ])
  await eventually(() => assert.deepEqual(travel.said, ["entered Zürich HB", "size Large", "down", "done", "up"]))
  const controls = await read("Travel")
  assert.deepInclude(controls["Show code"], { checked: true })
  assert.deepInclude(controls.Size, { value: "Large" })
  assert.deepEqual(Object.keys(await read("Travel", { query: "done", max: 1 })), ["Done"])

  const refusals: readonly [step: object, error: string, options?: object][] = [
    [{ type: "click", name: "Locked" }, "is disabled"],
    [{ type: "click", name: "City" }, "allow_mouse"],
    [{ type: "click", automation_id: "Done" }, "no control is called"],
    [{ type: "select", name: "Size", text: "Huge" }, 'no entry "Huge"'],
    [{ type: "press", key: "Nosuchkey" }, 'no key "Nosuchkey"', mouse],
    [{ type: "press", key: "Tab", mode: "background" }, "in the background", mouse],
    [{ type: "open", path: "no-such-program" }, "there is no program"],
    [{ type: "open", path: "false" }, "false has ended with code 1"],
    [{ type: "click", mark: 0 }, "nothing is marked 0", { caller: "another chat" }],
  ]
  for (const [step, error, options] of refusals) {
    const [failed, next] = await act([step, { type: "wait" }], options)
    assert.include(failed?.error, error)
    assert.isTrue(next?.skipped)
  }
  assert.lengthOf(travel.said, 5)
  // Not every window manager tells how they lie.
  await display.run("xprop", "-root", "-remove", "_NET_CLIENT_LIST_STACKING")
  assert.lengthOf((await ask("windows")).windows as JsonRecord[], 1)
})

test("a program that asks something stays usable, for the agent and for the user", async (context) => {
  const { display, act, done, read, travel } = await openDesktop(context)
  const ask = () => done([{ type: "click", name: "Delete" }])
  await ask()
  assert.containsAllKeys(await read("Sure?"), ["Yes", "No"])
  await done([{ type: "click", name: "Yes", window: "Sure?" }])
  await eventually(() => assert.deepEqual(travel.said, ["yes"]))
  await ask()
  await display.run("xdotool", "key", "Escape")
  await eventually(() => assert.deepEqual(travel.said, ["yes", "no"]))

  const [entered] = await act([{ type: "type", name: "City", text: "Atlantis", submit: true }])
  assert.include(entered?.error, 'it opened "Sure?", which was closed again')
  await done([{ type: "click", name: "Done" }])
  await eventually(() => assert.deepEqual(travel.said.slice(2), ["entered Atlantis", "no", "down", "done", "up"]))
})

test("what the user types stays in their field while the agent uses the buttons and menus of the same window", async (context) => {
  const { display, act, done, read, travel } = await openDesktop(context)
  const { City, Done } = await read("Travel")
  await display.run("xdotool", "mousemove", String(City?.x), String(City?.y), "click", "1")
  const words = "one two three four five six seven eight nine ten eleven twelve"
  const typing = display.run("xdotool", "type", "--delay", "70", words)
  await eventually(async () => assert.isNotEmpty((await read("Travel")).City?.value))
  const [pressed, opened] = await done([
    { type: "click", name: "Done" },
    { type: "click", name: "File" },
  ])
  assert.deepEqual([pressed?.entries, opened?.entries], [undefined, ["Erase all", "Undo (disabled)"]])
  await typing
  await eventually(async () => assert.equal((await read("Travel")).City?.value, words))
  assert.deepEqual(travel.said, ["down", "done", "up"])

  // It goes with the field that has the focus.
  await done(
    [
      { type: "focus", name: "Street" },
      { type: "click", name: "Next" },
    ],
    mouse,
  )
  assert.notProperty(await read("Travel"), "Next")
  await done([{ type: "click", name: "Undo" }])
  await eventually(() => assert.equal(travel.said.at(-1), "undone"))

  await done([{ type: "click", name: "Erase all" }])
  assert.containsAllKeys(await read("Sure?"), ["Yes", "No"])
  await done([{ type: "click", name: "No", window: "Sure?" }])
  await display.run("xdotool", "mousemove", String(Done?.x), String(Done?.y), "mousedown", "1")
  const dragged = act([{ type: "click", name: "File" }])
  await display.run("xdotool", "sleep", "1", "mouseup", "1")
  assert.isTrue((await dragged)[0]?.ok)
})

test("the user's window stays in front while a program behind it opens menus and dialogs", async (context) => {
  const { display, act, done, read } = await openDesktop(context)
  const bank = await openForm(display, "bank", "Bank portal", 600)
  const isInFront = async () => assert.equal(await display.run("xdotool", "getactivewindow"), bank.hwnd)
  assert.include((await act([{ type: "focus", window: "Travel" }]))[0]?.error, "allow_mouse")
  const [opened] = await done([{ type: "click", name: "More" }], { ...mouse, window: "Travel" })
  assert.deepEqual(opened?.entries, ["Tidy up"])
  await isInFront()
  await done([{ type: "click", name: "Tidy up" }], { ...mouse, window: "Travel" })
  assert.containsAllKeys(await read("Sure?"), ["Yes", "No"])
  await isInFront()
})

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

test("a program that does not know its place on the screen is clicked in the right one, and its menus work unseen", async (context) => {
  needs(context, ["gir1.2-gtk-4.0"])
  const { display, done, read } = await openDesktop(context)
  const code = `import gi
gi.require_version("Gtk", "4.0")
from gi.repository import Gio, GLib, Gtk
Gtk.init()
more = Gtk.MenuButton(label="More", popover=Gtk.Popover(child=Gtk.Button(label="Deep")))
more.get_popover().get_child().connect("clicked", lambda _: print("deep", flush=True))
rows, night = Gtk.ListBox(), Gtk.Button(label="Night")
rows.append(night)
night.connect("clicked", lambda _: print("night", flush=True))
copy, actions, entries, box = Gio.SimpleAction(name="copy"), Gio.SimpleActionGroup(), Gio.Menu(), Gtk.Box()
copy.connect("activate", lambda *_: print("copied", flush=True))
actions.add_action(copy)
entries.append("_Copy all", "edit.copy")
box.insert_action_group("edit", actions)
box.append(more)
box.append(rows)
box.append(Gtk.DropDown.new_from_strings(["North", "South", "West"]))
box.append(Gtk.MenuButton(label="_Edit", use_underline=True, menu_model=entries))
Gtk.Window(title="Fresh form", child=box, default_width=300, default_height=200).present()
GLib.MainLoop().run()`
  const program = display.start("/usr/bin/python3", "-c", code)
  const said: string[] = []
  program.stdout?.on("data", (text) => said.push(String(text).trim()))
  await display.window("Fresh form")
  await read("Fresh")
  const click = (name: string) => done([{ type: "click", name, window: "Fresh", mode: "foreground" }], mouse)
  await click("More")
  await eventually(async () => assert.property(await read("Fresh"), "Deep"))
  await click("Deep")
  await eventually(() => assert.deepEqual(said, ["deep"]))
  await display.run("xdotool", "key", "Escape")
  await click("North")
  await eventually(async () => assert.property(await read("Fresh"), "West"))
  await click("West")
  await eventually(async () => assert.equal((await read("Fresh")).West?.type, "push button"))
  const names = ["Edit", "Copy all"]
  const [opened] = await done(
    names.map((name) => ({ type: "click", name })),
    { window: "Fresh" },
  )
  assert.deepEqual(opened?.entries, ["Copy all"])
  await eventually(() => assert.deepEqual(said, ["deep", "copied"]))
  await done([{ type: "click", name: "Night" }], { window: "Fresh" })
  await eventually(() => assert.equal(said.at(-1), "night"))
})

test("a number that is told as set is what the program goes by", async (context) => {
  needs(context, ["gir1.2-gtk-4.0"])
  const { display, act, done, read } = await openDesktop(context)
  const code = `import gi
gi.require_version("Gtk", "4.0")
from gi.repository import GLib, Gtk
Gtk.init()
box, label, copies = Gtk.Box(), Gtk.Label(label="Copies"), Gtk.SpinButton.new_with_range(1, 99, 1)
label.set_mnemonic_widget(copies)
copies.set_width_chars(1)
go = Gtk.Button(label="Print")
go.connect("clicked", lambda _: print(copies.get_value_as_int(), flush=True))
for part in (label, copies, go): box.append(part)
Gtk.Window(title="Printer", child=box).present()
GLib.MainLoop().run()`
  const said: string[] = []
  display.start("/usr/bin/python3", "-c", code).stdout?.on("data", (text) => said.push(String(text).trim()))
  await display.window("Printer")
  await read("Printer")
  const copies = { type: "set_value", name: "Copies", text: "800" }
  const print = { type: "click", name: "Print" }
  await done([{ ...copies, text: "7" }, print], { window: "Printer" })
  await done([{ ...copies, text: "12", mode: "foreground" }, print], { ...mouse, window: "Printer" })
  await eventually(() => assert.deepEqual(said, ["7", "12"]))
  assert.include((await act([copies], { window: "Printer" }))[0]?.error, 'it holds "99" now')
})

const GTK4_LIST = `import gi
gi.require_version("Gtk", "4.0")
from gi.repository import GLib, Gtk
Gtk.init()
factory = Gtk.SignalListItemFactory()
factory.connect("setup", lambda _, row: row.set_child(Gtk.Button()))
factory.connect("bind", lambda _, row: row.get_child().set_label(row.get_item().get_string()))
rows = Gtk.ListView(model=Gtk.NoSelection(model=Gtk.StringList.new([f"Row {n}" for n in range(200)])), factory=factory)
box = Gtk.Box(orientation=Gtk.Orientation.VERTICAL)
box.append(Gtk.ScrolledWindow(child=rows, vexpand=True))
box.append(Gtk.Button(label="Close"))
Gtk.Window(title="Long list", child=box, default_width=300, default_height=300).present()
GLib.MainLoop().run()`

const QT_LIST = `import os
os.environ["QT_LINUX_ACCESSIBILITY_ALWAYS_ON"] = "1"
from PyQt6.QtWidgets import *
app = QApplication([])
window, area, rows = QWidget(), QScrollArea(), QWidget()
column, inside = QVBoxLayout(window), QVBoxLayout(rows)
for n in range(60): inside.addWidget(QCheckBox(f"Row {n}"))
area.setWidget(rows)
column.addWidget(area)
column.addWidget(QPushButton("Close", clicked=window.close))
window.setWindowTitle("Long list")
window.resize(300, 300)
window.show()
app.exec()`

test.for([
  ["GTK 4", "gir1.2-gtk-4.0", GTK4_LIST],
  ["Qt", "python3-pyqt6", QT_LIST],
] as const)(
  "what is scrolled out of sight in a program of %s has no mark, and nothing is pressed for it",
  async ([, name, code], context) => {
    needs(context, [name])
    const { display, ask, act, done, read } = await openDesktop(context)
    display.start("/usr/bin/python3", "-c", code)
    await display.window("Long list")
    await read("Long")
    const first = { type: "click", name: "Row 1", window: "Long", mode: "foreground" }
    await done([first, { type: "scroll", window: "Long", amount: 10 }], mouse)
    await eventually(async () => {
      const { marks } = await ask("screenshot", { window: "Long" })
      const names = marks!.map((mark) => mark.name)
      assert.include(names, "Close")
      assert.notInclude(names, "Row 1")
      assert.notInclude(names, "Row 59")
      assert.isAbove(names.filter((row) => row.startsWith("Row")).length, 3)
    })
    assert.include((await act([first], mouse))[0]?.error, "is scrolled out of sight")
    const { marks } = await ask("screenshot", { window: "Long" })
    const shown = marks!.filter((mark) => mark.name.startsWith("Row"))
    await done([{ ...first, name: shown[1]!.name }], mouse)
  },
)

test("what lies below a menu, or a dialog that tells nothing of itself, is not taken for what lies there", async (context) => {
  const { display, ask, done, read } = await openDesktop(context)
  const code = `import gi, os
gi.require_version("Gtk", "3.0")
from gi.repository import Gtk
from Xlib import Xatom, display
shop = Gtk.Window(title="Shop", default_width=400)
box, bar, file, menu = Gtk.VBox(), Gtk.MenuBar(), Gtk.MenuItem(label="File"), Gtk.Menu()
shop.add(box)
box.add(bar)
bar.add(file)
file.set_submenu(menu)
entry, buy = Gtk.MenuItem(label="Delete everything"), Gtk.Button(label="Buy", halign="start")
entry.connect("activate", lambda _: print("deleted", flush=True))
buy.connect("clicked", lambda _: print("bought", flush=True))
menu.add(entry)
box.add(buy)
shop.show_all()
server = display.Display()
dialog = server.screen().root.create_window(0, 0, 400, 60, 0, server.screen().root_depth)
dialog.set_wm_name("Open File")
dialog.change_property(server.get_atom("_NET_WM_PID"), Xatom.CARDINAL, 32, [os.getpid()])
dialog.map()
server.sync()
Gtk.main()`
  const program = display.start("/usr/bin/python3", "-c", code)
  const said: string[] = []
  program.stdout?.on("data", (text) => said.push(String(text).trim()))
  const [shop, dialog] = [await display.window("Shop"), await display.window("Open File")]
  for (const hwnd of [shop, dialog]) await display.run("xdotool", "windowmove", "--sync", hwnd, "500", "300")
  assert.property(await read("Shop"), "Buy")
  assert.isEmpty((await ask("screenshot", { window: "Open File" })).marks)
  const click = (name: string) => ({ type: "click", name, mode: "foreground", window: "Shop" })
  await done([click("File"), click("Buy")], mouse)
  await eventually(() => assert.deepEqual(said, ["bought"]))
  await done([click("File"), click("Delete everything")], mouse)
  await eventually(() => assert.deepEqual(said, ["bought", "deleted"]))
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
  ["Esc", ["key", "Escape"]],
  ["the mouse", ["mousemove_relative", "300", "300"]],
] as const)("%s stops the steps under the pill, and no button stays down", async ([, hand], context) => {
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
  assert.equal(results.filter(({ halted }) => halted).length, 1)
  assert.isTrue(results[2]?.skipped)
  await eventually(() => assert.include(travel.said, "up"))
  assert.isEmpty(await pills())
})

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

/** The colours of a picture at points of the screen, as "ff0000". */
function colours(display: Display, { screenshot, area }: DesktopCapture, ...points: { x: number; y: number }[]) {
  const code = `import base64, cairo, io, sys
picture = cairo.ImageSurface.create_from_png(io.BytesIO(base64.b64decode(sys.argv[1])))
for x, y in eval(sys.argv[2]): print(bytes(picture.get_data()[y * picture.get_stride() + x * 4:][2::-1]).hex())`
  const places = JSON.stringify(points.map(({ x, y }) => [x - area[0], y - area[1]]))
  return display.run("/usr/bin/python3", "-c", code, screenshot.split(",")[1]!, places)
}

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

test("a picture shows the window that was asked for, to the pixel", async (context) => {
  const { display, ask, done, read, travel } = await openDesktop(context)
  const { Notes, File } = await read("Travel")
  await openForm(display, "bank", "Bank portal", 60, "#ff0000")
  const picture = await ask("screenshot", { window: "Travel" })
  assert.closeTo(File!.y - picture.area[1], 13, 5, "the menu bar is its first row")
  assert.equal(await colours(display, picture, Notes!), "00ff00")
  const plain = await ask("screenshot", { window: "Travel", marks: false })
  const [x, y, w, h] = plain.area
  assert.equal(await colours(display, plain, { x: x + w - 5, y: y + 2 }, { x: x + 5, y: y + h - 5 }), "00ff00\n00ff00")

  assert.deepInclude(await ask("screenshot", { region: [1200, 700, 1400, 900] }), {
    area: [1200, 700, 80, 100],
    width: 80,
  })
  assert.deepInclude(await ask("screenshot", { monitor: 0, max_width: 640 }), { height: 400, scale: 0.5 })
  assert.include((await ask("screenshot", { monitor: 1 })).error, "There is no monitor 1")

  await display.run("xdotool", "windowminimize", "--sync", travel.hwnd)
  const { windows } = await ask("windows")
  assert.deepEqual(
    (windows as JsonRecord[]).filter(({ minimized }) => minimized).map(({ process }) => process),
    ["travel"],
  )
  assert.include((await ask("screenshot", { window: "Travel" })).error, "is minimised")
  await done([{ type: "focus", window: "Travel" }], mouse)
  assert.equal((await ask("screenshot", { window: "Travel" })).markedWindow?.title, "Travel form")
})
