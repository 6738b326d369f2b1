"""Keys that start something, whichever program is in front."""
import functools

from gi.repository import GLib
from Xlib import X, display as xdisplay, error as xerror

from keyboard import Keyboard, keysym_of
from lines import say

MODIFIERS = {"Shift_L": X.ShiftMask, "Control_L": X.ControlMask, "Alt_L": X.Mod1Mask, "Super_L": X.Mod4Mask}
# To the X server a key with Caps Lock or Num Lock is another key.
LOCKS = (0, X.LockMask, X.Mod2Mask, X.LockMask | X.Mod2Mask)

_grabs = {}  # id: (code, modifiers)
_released_at = 0


@functools.cache
def connection():
    display = xdisplay.Display()
    GLib.io_add_watch(display.fileno(), GLib.PRIORITY_DEFAULT, GLib.IO_IN, read_events)
    return display


def read_events(*_):
    global _released_at
    while connection().pending_events():
        event = connection().next_event()
        if event.type == X.KeyRelease:
            _released_at = event.time
        # A key that is held repeats as a release and a press of the same moment.
        elif event.type == X.KeyPress and event.time != _released_at:
            pressed = (event.detail, event.state & sum(MODIFIERS.values()))
            for name in [name for name, grab in _grabs.items() if grab == pressed]:
                say({"event": "hotkey", "name": name})
    return True


def grab(name, keys):
    *held, key = keys
    codes = Keyboard().codes(keysym_of(key))
    if not codes or key in MODIFIERS or any(modifier not in MODIFIERS for modifier in held):
        raise RuntimeError("this keyboard has no such keys")
    code, mask = codes[-1], sum({MODIFIERS[modifier] for modifier in held + ["Shift_L"] * (len(codes) - 1)})
    refusal = xerror.CatchError()
    for locks in LOCKS:
        connection().screen().root.grab_key(code, mask | locks, False, X.GrabModeAsync, X.GrabModeAsync, refusal)
    connection().sync()
    read_events()
    _grabs[name] = (code, mask)
    if refusal.get_error():
        ungrab(name)
        raise RuntimeError("taken")


def ungrab(name):
    grabbed = _grabs.pop(name, None)
    if grabbed and grabbed not in _grabs.values():
        for locks in LOCKS:
            connection().screen().root.ungrab_key(grabbed[0], grabbed[1] | locks)
        connection().flush()


OPERATIONS = {"grab": grab, "ungrab": ungrab}
