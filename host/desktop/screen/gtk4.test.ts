import { assert, test, vi } from "vitest"
import { needs } from "../../../test/needs.ts"
import { openDesktop } from "../testDesktop.ts"
import { tryLongList } from "./longList.ts"

const mouse = { allow_mouse: true }
const eventually = (check: () => unknown) => vi.waitFor(check, 20_000)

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
  // On a busy machine the key arrives when the step has begun, and ends it.
  await eventually(() => click("North"))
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

test("what is scrolled out of sight in a program of GTK 4 has no mark, and nothing is pressed for it", async (context) => {
  needs(context, ["gir1.2-gtk-4.0"])
  await tryLongList(context, GTK4_LIST)
})
