"""Which key of this keyboard gives which sign."""
from gi.repository import Gdk
from Xlib import X, XK

from windows import display, root

LINE_KEYS = {"\n": "Return", "\t": "Tab"}


def keysym_of(name):
    """Of one sign, or of a key by the X server's name for it."""
    name = LINE_KEYS.get(name, name)
    keysym = Gdk.unicode_to_keyval(ord(name)) if len(name) == 1 else Gdk.keyval_from_name(name)
    if keysym in (0, Gdk.KEY_VoidSymbol):
        raise RuntimeError(f'there is no key "{name}"')
    return keysym


class Keyboard:
    """As it is laid out now."""

    def __init__(self):
        first, last = display.display.info.min_keycode, display.display.info.max_keycode
        self.rows = dict(enumerate(display.get_keyboard_mapping(first, last - first + 1), first))
        self.places = {}
        for level in (0, 1):
            for code, row in self.rows.items():
                self.places.setdefault(row[level], (code, level == 1))
        self.shift = self.places[XK.XK_Shift_L][0]
        state = root.query_pointer().mask
        self.has_caps_lock = bool(state & X.LockMask)
        self.has_other_layout = bool(state >> 13)

    def codes(self, keysym):
        """What to hold for it; None when no key has it."""
        if keysym not in self.places:
            return None
        code, is_shifted = self.places[keysym]
        return [self.shift, code] if is_shifted else [code]

    def unused(self):
        return [code for code, row in self.rows.items() if not any(row)]

    def assign(self, code, keysym):
        display.change_keyboard_mapping(code, [(keysym, keysym)])
        display.sync()
