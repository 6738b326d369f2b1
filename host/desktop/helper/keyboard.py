"""Which key of this keyboard gives which sign."""
from gi.repository import Gdk
from Xlib import X, XK

from windows import display, root

KEYS = {"\b": "BackSpace", "\n": "Return", "\t": "Tab"}


def keysym_of(name):
    """Of one sign, or of a key by the X server's name for it."""
    name = KEYS.get(name, name)
    keysym = Gdk.unicode_to_keyval(ord(name)) if len(name) == 1 else Gdk.keyval_from_name(name)
    if keysym in (0, Gdk.KEY_VoidSymbol):
        raise RuntimeError(f'there is no key "{name}"')
    return keysym


class Keyboard:
    """As it is laid out now."""

    def __init__(self):
        first, last = display.display.info.min_keycode, display.display.info.max_keycode
        self.rows = dict(enumerate(display.get_keyboard_mapping(first, last - first + 1), first))
        state = root.query_pointer().mask
        self.has_caps_lock = bool(state & X.LockMask)
        # Of each key the server tells what it gives, also with Shift, in the first two layouts.
        layout = state >> 13 & 3
        in_use, other = [(0, 1), (2, 3)][:: -1 if layout == 1 else 1]
        self.signs = self.places(*in_use) if layout < 2 else {}
        # Programs take a shortcut by the letter that its key has in any layout.
        self.keys = self.places(*in_use, *other)
        self.shift = self.keys[XK.XK_Shift_L][0]
        self.unused = [code for code, row in self.rows.items() if not any(row)]
        self.lent = {}

    def places(self, *levels):
        found = {}
        for level in levels:
            for code, row in self.rows.items():
                if level < len(row):
                    found.setdefault(row[level], (code, level % 2 == 1))
        return found

    def codes(self, keysym):
        """What to hold for a key; None when there is none."""
        return self.held_for(self.keys.get(keysym))

    def codes_of_sign(self, keysym):
        """What to hold so that it is written; None when no key does that."""
        return self.held_for(self.signs.get(keysym))

    def held_for(self, place):
        return place and ([self.shift, place[0]] if place[1] else [place[0]])

    def has_lent_all(self):
        return 0 < len(self.unused) == len(self.lent)

    def lend(self, keysym):
        """A sign that no key has borrows one, until the program has read it."""
        if keysym not in self.lent:
            if not self.unused:
                raise RuntimeError("this keyboard cannot type a sign of the text; paste it")
            self.lent[keysym] = self.unused[len(self.lent)]
            self.assign(self.lent[keysym], keysym)
        return [self.lent[keysym]]

    def give_back(self):
        for code in self.lent.values():
            self.assign(code, X.NoSymbol)
        self.lent.clear()

    def assign(self, code, keysym):
        display.change_keyboard_mapping(code, [(keysym, keysym)])
        display.sync()
