"""Keeps the user's window in front while a program behind it is used."""
import contextlib
import time

from gi.repository import GLib

import hands
import idle
import windows

LATE_S = 2  # A dialog may come so long after the click.
CHECK_MS = 20
SEEN_S = 1  # until somebody who looks at a new window types into it


def has_changed(since):
    """Whether a step or the user has chosen another window."""
    if windows.root.query_pointer().mask & windows.CHOOSING:
        windows.chosen_at = time.monotonic()
    return max(windows.activated_at, windows.chosen_at) > since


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
        if has_changed(begin):
            return False
        active = windows.active()
        if active != front and windows.is_of(active, pid):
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
