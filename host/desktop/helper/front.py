"""Keeps the user's window in front while a program behind it is used."""
import contextlib
import time

from gi.repository import GLib
from Xlib import X

import hands
import idle
import windows

LATE_S = 2  # A dialog may come so long after the click.
CHECK_MS = 20
SEEN_S = 1  # until somebody who looks at a new window types into it
# With these a user chooses another window.
BUTTONS = X.Button1Mask | X.Button2Mask | X.Button3Mask
SWITCHING_KEYS = X.Mod1Mask | X.Mod4Mask


def has_changed(since):
    """Whether a step or the user has chosen another window."""
    pointer = windows.root.query_pointer()
    if windows.activated_at > since or pointer.mask & (BUTTONS | SWITCHING_KEYS):
        return True
    # A quick click is over before anybody looks.
    if idle.idle_s(idle.MOUSE) > time.monotonic() - since:
        return False
    under = windows.window_at(pointer.root_x, pointer.root_y)
    return bool(under) and under["hwnd"] == windows.active()


def keep(front, opened, seconds):
    """
    A window that was opened comes forward, unless the user has typed in the last seconds. Answers whether they have. Some
    programs bring it forward more than once.
    """
    if hands.is_keyboard_free():
        return False
    begin = time.monotonic()
    is_typing = not hands.is_user_at_rest(seconds, idle.KEYBOARD)

    def see():
        nonlocal is_typing
        now = time.monotonic()
        if has_changed(begin):
            return False
        is_typing = is_typing or (now < begin + SEEN_S and not hands.is_user_at_rest(now - begin, idle.KEYBOARD))
        if is_typing and windows.active() == opened:
            windows.ask_for_front(front)
        return now < begin + LATE_S

    GLib.timeout_add(CHECK_MS, see)
    return is_typing


@contextlib.contextmanager
def kept(pid):
    """While the program with this number does something, and for its dialogs a moment longer."""
    front = windows.active()
    if not front or windows.is_of(front, pid):
        yield
        return
    begin = time.monotonic()
    end = begin + LATE_S

    def see():
        active = windows.active()
        if active != front and windows.is_of(active, pid):
            if has_changed(begin):
                return False
            windows.ask_for_front(front)
        return time.monotonic() < end

    GLib.timeout_add(CHECK_MS, see)
    try:
        yield
    finally:
        end = time.monotonic() + LATE_S
        windows.settle_manager()
        see()


OPERATIONS = {"keepFront": keep}
