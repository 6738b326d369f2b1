"""Keeps the user's window in front while a program behind it is used."""
import contextlib
import time

from gi.repository import GLib
from Xlib import X

import windows

LATE_S = 2  # A dialog may come so long after the click.
CHECK_MS = 20
# The window manager brings a new window forward just after it has listed it. Nobody clicks one so soon.
NEW_S = 0.3
BUTTONS = X.Button1Mask | X.Button2Mask | X.Button3Mask


def has_changed(since):
    """Whether a step or the user has chosen another window."""
    return windows.activated_at > since or bool(windows.root.query_pointer().mask & BUTTONS)


def keep(front, opened):
    """Some programs bring a new window forward more than once."""
    begin = time.monotonic()

    def see():
        if has_changed(begin):
            return False
        if windows.active() == opened:
            windows.ask_for_front(front)
        return time.monotonic() < begin + LATE_S

    GLib.timeout_add(CHECK_MS, see)


@contextlib.contextmanager
def kept(pid):
    """While the program with this number does something, and for its new windows a moment longer."""
    front = windows.active()
    begin = time.monotonic()
    first_seen = dict.fromkeys(windows.managed(), 0)
    end = begin + LATE_S

    def see_new():
        now = time.monotonic()
        if has_changed(begin):
            return False
        for hwnd in windows.managed():
            first_seen.setdefault(hwnd, now)
        active = windows.active()
        if now - first_seen.get(active, 0) < NEW_S and windows.is_of(active, pid):
            windows.ask_for_front(front)
        return now < end

    if not front or windows.is_of(front, pid):
        yield
        return
    GLib.timeout_add(CHECK_MS, see_new)
    try:
        yield
    finally:
        end = time.monotonic() + LATE_S
        windows.settle_manager()
        if windows.active() != front and windows.is_of(windows.active(), pid):
            windows.ask_for_front(front)


OPERATIONS = {"keepFront": keep}
