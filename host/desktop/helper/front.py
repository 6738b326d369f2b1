"""Keeps the window in front that the user has there, while the agent uses programs behind it or starts one."""
import contextlib
import functools
import struct
import time

from gi.repository import GLib
from Xlib import X, display as xdisplay, error as xerror
from Xlib.ext import xinput

import windows

LATE_S = 2  # A dialog may come so long after the click, and a window once more when it has loaded what it shows.
COMES_S = 1  # A window may come forward so long after the user has chosen it.
CHECK_MS = 20
KINDS = (xinput.RawKeyPress, xinput.RawKeyRelease, xinput.RawButtonPress)

_guards = []
_sources = []
_users = 0  # the window that the user has in front
_chosen_at = 0.0


class Guard:
    """What the agent has caused goes behind the user's window when it comes forward, unless the user goes there."""

    def __init__(self, is_agents):
        global _users
        self.is_agents = is_agents
        self.end = float("inf")
        if not _guards:
            _users = windows.active()
            listen()
        _guards.append(self)

    def end_soon(self):
        self.end = time.monotonic() + LATE_S
        windows.settle_manager()
        check()


def keep():
    global _chosen_at, _users
    active = windows.active()
    if not active or active == _users:
        return
    is_chosen = time.monotonic() < _chosen_at + COMES_S
    is_users = _users in windows.line_of(active) or not any(guard.is_agents(active) for guard in _guards)
    if is_chosen or is_users or not is_in_sight(_users):
        _users, _chosen_at = active, 0.0
    else:
        windows.ask_for_front(_users)


def is_in_sight(hwnd):
    window = windows.find(hwnd)
    return bool(window) and not window["minimized"]


def activate(hwnd):
    """For steps that go on in front."""
    _guards.clear()
    window = windows.require(hwnd)
    if window["foreground"] and not window["minimized"]:
        return
    windows.ask_for_front(hwnd)
    if not windows.wait_until(lambda: windows.active() == hwnd and not windows.require(hwnd)["minimized"]):
        raise RuntimeError(f'"{window["title"]}" did not come to the front')
    if window["minimized"]:
        # On its way back it may pass through another place.
        windows.wait_until(lambda: (now := windows.find(hwnd)) is None or (now["x"], now["y"]) == (window["x"], window["y"]), 1)
    windows.settle(hwnd)


def give_back(hwnd):
    """To the user, whose window lay behind that of the steps."""
    steps = windows.active()
    if steps == hwnd or not is_in_sight(hwnd):
        return
    windows.ask_for_front(hwnd)
    windows.wait_until(lambda: windows.active() == hwnd, 1)
    with kept(windows.maker_of(steps), steps):
        pass  # A dialog of the last step may still come.


@functools.cache
def connection():
    display = xdisplay.Display()
    # Since this version one hears also of what another program has grabbed, as window managers do with such keys.
    major = display.display.get_extension_major(xinput.extname)
    xinput.XIQueryVersion(display=display.display, opcode=major, major_version=2, minor_version=2)
    return display


def select(kinds, event_mask):
    root = connection().screen().root
    root.xinput_select_events([(xinput.AllMasterDevices, sum(1 << kind for kind in kinds))])
    root.change_attributes(event_mask=event_mask)
    connection().sync()


def listen():
    select(KINDS, X.PropertyChangeMask | X.SubstructureNotifyMask)
    _sources.append(GLib.io_add_watch(connection().fileno(), GLib.PRIORITY_HIGH, GLib.IO_IN, check))
    _sources.append(GLib.timeout_add(CHECK_MS, check))


def check(*_):
    with contextlib.suppress(xerror.XError):  # A window has closed meanwhile.
        while connection().pending_events():
            hear(connection().next_event())
        keep()
    _guards[:] = [guard for guard in _guards if time.monotonic() < guard.end]
    if not _guards and _sources:
        select([], X.NoEventMask)
        while _sources:
            GLib.source_remove(_sources.pop())
    return True


def hear(event):
    """The user gets to another window by a click, or by keys such as Alt+Tab."""
    global _chosen_at
    if event.type == X.CreateNotify and not event.override:
        # Asked back, the front comes a moment late, and a key may be lost.
        if any(guard.is_agents(event.window.id) for guard in _guards):
            windows.keep_back(event.window.id)
    elif getattr(event, "evtype", None) == xinput.RawButtonPress:
        pointer = windows.root.query_pointer()
        under = windows.window_at(pointer.root_x, pointer.root_y)
        if not under or under["hwnd"] != _users:
            _chosen_at = time.monotonic()
    elif getattr(event, "evtype", None) in KINDS and struct.unpack_from("=6xI", event.data)[0] in switching_keys():
        _chosen_at = time.monotonic()


@functools.cache
def switching_keys():
    mapping = connection().get_modifier_mapping()
    return {*mapping[X.Mod1MapIndex], *mapping[X.Mod4MapIndex]}


@contextlib.contextmanager
def kept(pid, hwnd):
    """While a program does something with a window of its, and for the dialogs of that a moment longer."""
    users = windows.active()
    if not users or hwnd in windows.line_of(users):
        yield
        return
    is_shared = windows.maker_of(users) == pid

    def is_agents(other):
        return hwnd in windows.line_of(other) or (not is_shared and windows.is_of(other, pid))

    guard = Guard(is_agents)
    try:
        yield
    finally:
        guard.end_soon()


OPERATIONS = {"activate": activate}
