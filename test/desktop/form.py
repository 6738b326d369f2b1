# A small GTK program that prints what is done to it:  form.py <process name> <title> <x> <y> [colour]
import ctypes
import sys
import time

name, title, x, y, *colour = sys.argv[1:]
ctypes.CDLL(None).prctl(15, name.encode())

import gi  # noqa: E402

gi.require_version("Gdk", "3.0")
gi.require_version("Gtk", "3.0")
from gi.repository import Gdk, Gtk  # noqa: E402

FORM = """<interface><object class="GtkBox" id="box"><property name="orientation">vertical</property>
<child><object class="GtkMenuBar"><child><object class="GtkMenuItem"><property name="label">File</property>
<child type="submenu"><object class="GtkMenu"><child><object class="GtkMenuItem" id="erase"><property name="label">Erase all</property></object></child><child><object class="GtkMenuItem" id="undo"><property name="label">Undo</property><property name="sensitive">0</property></object></child></object></child></object></child></object></child>
<child><object class="GtkEntry" id="city"/></child>
<child><object class="GtkEntry" id="code"><property name="visibility">0</property></object></child>
<child><object class="GtkCheckButton" id="reveal"><property name="label">Show code</property></object></child>
<child><object class="GtkComboBoxText" id="size"><items><item>Small</item><item>Large</item></items></object></child>
<child><object class="GtkScale" id="level"/></child>
<child><object class="GtkButton" id="locked"><property name="label">Locked</property><property name="sensitive">0</property></object></child>
<child><object class="GtkButton" id="done"><property name="label">Done</property></object></child>
<child><object class="GtkBox" id="page"><child><object class="GtkEntry" id="street"/></child><child><object class="GtkButton" id="next"><property name="label">Next</property></object></child></object></child>
<child><object class="GtkButton" id="delete"><property name="label">Delete</property></object></child>
<child><object class="GtkMenuButton"><property name="label">More</property><property name="popover">extras</property></object></child>
<child><object class="GtkScrolledWindow"><property name="height-request">80</property><child><object class="GtkTextView" id="notes"/></child></object></child>
</object><object class="GtkPopover" id="extras"><child><object class="GtkButton" id="tidy"><property name="label">Tidy up</property><property name="visible">1</property></object></child></object></interface>"""

part = Gtk.Builder.new_from_string(FORM, -1).get_object
for key in ("city", "code", "size", "level", "notes", "street"):
    part(key).get_accessible().set_name(key.title())
part("done").get_accessible().set_accessible_id("finish")
towns = Gtk.ListStore(str)
towns.append(["Bernau"])
part("street").set_completion(Gtk.EntryCompletion(model=towns, inline_completion=True, popup_completion=False))
part("street").get_completion().set_text_column(0)


def say(line):
    print(line, flush=True)


def question(*_):
    """Runs inside whatever has called for it, as the dialogs of most programs do."""
    dialog = Gtk.MessageDialog(transient_for=window, modal=True, title="Sure?", buttons=Gtk.ButtonsType.YES_NO)
    say("yes" if dialog.run() == Gtk.ResponseType.YES else "no")
    dialog.destroy()


def enter(entry):
    say(f"entered {entry.get_text()}")
    if entry.get_text() == "Atlantis":
        question()


def leave(_):
    part("undo").set_sensitive(True)
    part("page").destroy()
    time.sleep(0.3)  # Everybody learns of that before the click is over.


part("city").connect("activate", enter)
part("delete").connect("clicked", question)
part("erase").connect("activate", question)
part("tidy").connect("clicked", question)
part("next").connect("clicked", leave)
part("undo").connect("activate", lambda _: say("undone"))
part("code").connect("activate", lambda entry: say(f"code {entry.get_text()}"))
part("reveal").connect("toggled", lambda box: part("code").set_visibility(box.get_active()))
part("size").connect("changed", lambda box: say(f"size {box.get_active_text()}"))
part("done").connect("pressed", lambda _: say("down"))
part("done").connect("released", lambda _: say("up"))
part("done").connect("clicked", lambda _: say("done"))

window = Gtk.Window(title=title, default_width=300, resizable=False, child=part("box"))
window.move(int(x), int(y))
if colour:
    style = Gtk.CssProvider()
    style.load_from_data(f"* {{ background: {colour[0]}; }}".encode())
    Gtk.StyleContext.add_provider_for_screen(Gdk.Screen.get_default(), style, 800)
window.show_all()
Gtk.main()
