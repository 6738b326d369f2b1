"""Paste and copy. The text that the user had on the clipboard is there again afterwards."""
import contextlib

from gi.repository import Gdk, Gtk

import hands
import windows

_clipboard = Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD)


@contextlib.contextmanager
def borrowed(text):
    """Offers a text, and answers what has become of it."""
    before = _clipboard.wait_for_text()
    state = {"was_taken": False}

    def hand_over(_owner, data, *_):
        data.set_text(text, -1)
        state["was_taken"] = True

    owner = Gtk.Invisible()
    owner.connect("selection-get", hand_over)
    for target in ("UTF8_STRING", "text/plain;charset=utf-8", "STRING", "TEXT"):
        Gtk.selection_add_target(owner, Gdk.SELECTION_CLIPBOARD, Gdk.Atom.intern(target, False), 0)
    Gtk.selection_owner_set(owner, Gdk.SELECTION_CLIPBOARD, Gdk.CURRENT_TIME)
    Gdk.Display.get_default().sync()
    try:
        yield state
    finally:
        owner.destroy()
        if before is not None:
            _clipboard.set_text(before, -1)


def paste(hwnd, text, keys):
    with borrowed(text) as state:
        hands.press(hwnd, keys, 1)
        if not windows.wait_until(lambda: state["was_taken"]):
            raise RuntimeError("the program did not take what was pasted")
        # Some programs ask twice, and a long text goes in pieces.
        windows.wait_until(lambda: False, 0.15)
        windows.settle(hwnd)


def copy(hwnd):
    def owner():
        return windows.display.get_selection_owner(windows.atom("CLIPBOARD"))

    with borrowed(""):
        ours = owner()
        hands.press(hwnd, ["Control_L", "c"], 1)
        text = windows.wait_until(lambda: owner() != ours) and _clipboard.wait_for_text()
        if not text:
            raise RuntimeError("nothing was copied: no text is selected there")
        return text


OPERATIONS = {"copy": copy, "paste": paste}
