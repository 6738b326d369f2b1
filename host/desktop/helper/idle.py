"""How long ago the user's last input was, as the X server counts it."""
import ctypes
import functools

INPUT = b"IDLETIME"
KEYBOARD = b"DEVICEIDLETIME 3"  # all keyboards together


class Number(ctypes.Structure):
    _fields_ = [("high", ctypes.c_int), ("low", ctypes.c_uint)]


class Counter(ctypes.Structure):
    _fields_ = [("name", ctypes.c_char_p), ("id", ctypes.c_ulong), ("resolution", Number)]


@functools.cache
def counters():
    """How to read each, by their names. Xlib for Python does not know them."""
    x11, sync = ctypes.CDLL("libX11.so.6"), ctypes.CDLL("libXext.so.6")
    x11.XOpenDisplay.restype = ctypes.c_void_p
    sync.XSyncListSystemCounters.restype = ctypes.POINTER(Counter)
    display = ctypes.c_void_p(x11.XOpenDisplay(None))
    first, second, count = ctypes.c_int(), ctypes.c_int(), ctypes.c_int()
    if not sync.XSyncInitialize(display, ctypes.byref(first), ctypes.byref(second)):
        return {}
    found = sync.XSyncListSystemCounters(display, ctypes.byref(count))
    ids = {found[index].name: ctypes.c_ulong(found[index].id) for index in range(count.value)}
    return {name: functools.partial(sync.XSyncQueryCounter, display, number) for name, number in ids.items()}


def idle_s(name):
    """0 where the desktop does not tell."""
    value = Number()
    if name in counters():
        counters()[name](ctypes.byref(value))
    return value.low / 1000
