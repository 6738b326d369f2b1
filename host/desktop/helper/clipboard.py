"""Paste and copy. What the user had on the clipboard is there again afterwards."""
import contextlib
import time

from gi.repository import Gdk, Gtk

import controls
import hands
import windows

KEEPING_S = 3
# Of a picture a program offers dozens of kinds, each of which it would have to make first.
PICTURES = ("image/png", "image/jpeg", "image/bmp")

_clipboard = Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD)
_keeper = None


def contents():
    """All that the user has copied, by its kinds: a text, files, a picture."""
    has_any, kinds = _clipboard.wait_for_targets()
    names = [kind.name() for kind in kinds] if has_any else []
    picture = next((name for name in PICTURES if name in names), None)
    found = {}
    end = time.monotonic() + KEEPING_S
    for name in names:
        if (name.startswith("image/") or "image" in name) and name != picture or time.monotonic() > end:
            continue
        data = _clipboard.wait_for_contents(Gdk.Atom.intern(name, False))
        # Others are lists and numbers that belong to the program, not to what was copied.
        if data and data.get_format() == 8:
            found[name] = (data.get_data_type(), data.get_data())
    return found


def offer(names, hand_over):
    owner = Gtk.Invisible()
    owner.connect("selection-get", hand_over)
    for name in names:
        Gtk.selection_add_target(owner, Gdk.SELECTION_CLIPBOARD, Gdk.Atom.intern(name, False), 0)
    Gtk.selection_owner_set(owner, Gdk.SELECTION_CLIPBOARD, Gdk.CURRENT_TIME)
    Gdk.Display.get_default().sync()
    return owner


def give_back(found):
    global _keeper

    def hand_over(_owner, data, *_):
        kind, content = found[data.get_target().name()]
        data.set(kind, 8, content)

    _keeper, old = offer(found, hand_over), _keeper
    if old:
        old.destroy()


@contextlib.contextmanager
def borrowed(text):
    """Offers a text, and answers what has become of it."""
    before = contents()
    state = {"was_taken": False}

    def hand_over(_owner, data, *_):
        data.set_text(text, -1)
        state["was_taken"] = True

    owner = offer(("UTF8_STRING", "text/plain;charset=utf-8", "STRING", "TEXT"), hand_over)
    try:
        yield state
    finally:
        owner.destroy()
        if before:
            give_back(before)


def paste(hwnd, text, keys):
    with borrowed(text) as state:
        hands.press(hwnd, keys, 1)
        if not windows.wait_until(lambda: state["was_taken"]):
            raise RuntimeError("the program did not take what was pasted")
        # Some programs ask twice, and a long text goes in pieces.
        windows.wait_until(lambda: False, 0.15)
        windows.settle(hwnd)


def copied(hwnd):
    """The text that is selected, "" for something else, and None for nothing."""

    def owner():
        return windows.display.get_selection_owner(windows.atom("CLIPBOARD"))

    with borrowed(""):
        # LibreOffice may pass over the first press, or only let go of the clipboard.
        for seconds in (1, windows.PATIENCE_S - 1):
            last = owner()
            hands.press(hwnd, ["Control_L", "c"], 1)
            has_come = windows.wait_until(lambda last=last: owner() != last, seconds)
            text = has_come and _clipboard.wait_for_text()
            if text or (has_come and owner()):
                return text or ""
    return None


def text_of(found):
    if not found:
        raise RuntimeError("nothing was copied: no text is selected there")
    return found


def copy(hwnd):
    return text_of(copied(hwnd))


def copy_all(hwnd):
    """The user's next key would replace all that is selected: the caret goes back to where it was, or else to the end."""
    caret = controls.caret_in(hwnd)
    hands.press(hwnd, ["Control_L", "a"], 1)
    text = None
    try:
        text = copied(hwnd)
        return text_of(text)
    finally:
        # Drawings that were selected in place of a text would move with an arrow key.
        if text == "" and not caret:
            hands.end_selection(hwnd, "Escape")
        elif text or caret or hands.has_halted():
            hands.end_selection(hwnd)
        if caret:
            controls.put_caret_back(*caret)


OPERATIONS = {"copy": copy, "copyAll": copy_all, "paste": paste}
