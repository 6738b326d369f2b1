"""What the user does to get to another window: a click there or on a bar, Alt+Tab and the like."""
import contextlib
import functools
import math
import struct
import time
from typing import NamedTuple, Optional

from gi.repository import GLib
from Xlib import X, XK, display as xdisplay, error as xerror
from Xlib.ext import xinput

import windows

SEEN_S = 0.3  # Nobody chooses a window that has only just come.
COMES_S = 1  # It may come forward so long after it was chosen.
CHECK_MS = 20
TOUCH = 22  # The library does not know fingers on a screen.
KINDS = (xinput.RawKeyPress, xinput.RawKeyRelease, xinput.RawButtonPress, TOUCH)


class Choice(NamedTuple):
    begin: float
    time: float  # when it was made; endless while a key is held
    hwnd: Optional[int]  # None for any window


NONE = Choice(0, 0, 0)

_latest = NONE
_asked_at = 0.0  # something of a program, by a click or a key such as Ctrl+N
_launched_at = 0.0  # perhaps a program, by a click, Enter or a key such as Super
_sources = []


@functools.cache
def connection():
    display = xdisplay.Display()
    # Since this version one hears also of what another program has grabbed, as window managers do with such keys.
    major = display.display.get_extension_major(xinput.extname)
    xinput.XIQueryVersion(display=display.display, opcode=major, major_version=2, minor_version=2)
    return display


@functools.cache
def keys_of(*modifiers):
    mapping = connection().get_modifier_mapping()
    return {code for modifier in modifiers for code in mapping[modifier]}


@functools.cache
def enter_keys():
    return {connection().keysym_to_keycode(keysym) for keysym in (XK.XK_Return, XK.XK_KP_Enter)}


def select(kinds, event_mask):
    root = connection().screen().root
    root.xinput_select_events([(xinput.AllMasterDevices, sum(1 << kind for kind in kinds))])
    root.change_attributes(event_mask=event_mask)
    connection().sync()


def listen(hear):
    """Calls it often, and at once when another window comes forward."""
    global _latest
    _latest = NONE
    select(KINDS, X.PropertyChangeMask | X.SubstructureNotifyMask)

    def run(*_):
        with contextlib.suppress(xerror.XError):  # A window has closed meanwhile.
            hear()
        return True

    _sources.append(GLib.io_add_watch(connection().fileno(), GLib.PRIORITY_HIGH, GLib.IO_IN, run))
    _sources.append(GLib.timeout_add(CHECK_MS, run))


def end():
    select([], X.NoEventMask)
    while _sources:
        GLib.source_remove(_sources.pop())


def look():
    """Takes in what the user has done since the last look, and answers the windows that programs have made meanwhile."""
    global _asked_at, _latest, _launched_at
    made = []
    while connection().pending_events():
        event = connection().next_event()
        if event.type == X.CreateNotify and not event.override:
            made.append(event.window.id)
        kind, now = getattr(event, "evtype", None), time.monotonic()
        if kind not in KINDS:
            continue
        (key,) = struct.unpack_from("=6xI", event.data)
        is_click = kind in (xinput.RawButtonPress, TOUCH)
        is_switching = not is_click and key in keys_of(X.Mod1MapIndex, X.Mod4MapIndex)
        if is_click or is_switching or key in keys_of(X.ControlMapIndex):
            _asked_at = now
        if is_click or is_switching or key in enter_keys():
            _launched_at = now
        if is_click:
            _latest = Choice(now, now, clicked())
        elif is_switching:
            if kind == xinput.RawKeyRelease:
                _latest = Choice(_latest.begin if _latest.time == math.inf else now, now, None)
            elif _latest.time < math.inf:  # A key that is held repeats.
                _latest = Choice(now, math.inf, None)
    return made


def clicked():
    """The window under the mouse; None where others can be chosen: on a bar, on the desktop, in a menu of either."""
    pointer = windows.root.query_pointer()
    window = windows.window_at(pointer.root_x, pointer.root_y)
    if not window or window["isFurniture"]:
        return None
    programs = [other["pid"] for other in windows.windows() if not other["isFurniture"]]
    return window["hwnd"] if not window["isPopup"] or window["pid"] in programs else None


def is_chosen(hwnd, seen_at, changed_at):
    """Whether the user has just asked for a window that they have seen since then, and has got no other one for it."""
    is_open = max(changed_at, time.monotonic() - COMES_S) < _latest.time
    return is_open and _latest.begin > seen_at + SEEN_S and _latest.hwnd in (None, hwnd)


def has_launched(since):
    """Whether the user may have started a program."""
    return _launched_at > since


def has_asked():
    """Whether the user may have asked the program in front of them for a window."""
    return time.monotonic() < _asked_at + COMES_S
