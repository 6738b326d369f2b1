"""Waits until the user pauses: what is used behind their back takes the focus for a moment, and their next key with it."""
import time

from Xlib import X

import hands
import windows

PATIENCE_S = 20
PAUSE_S = 0.7
BUTTONS = X.Button1MotionMask | X.Button2MotionMask | X.Button3MotionMask | X.Button4MotionMask | X.Button5MotionMask


def wait_for_pause():
    if hands.is_holding():
        return
    display, root = windows.display, windows.display.screen().root
    tells_idle = display.has_extension("MIT-SCREEN-SAVER")
    quiet_since = time.monotonic()

    def has_paused():
        nonlocal quiet_since
        if any(display.query_keymap()) or root.query_pointer().mask & BUTTONS:
            quiet_since = time.monotonic()
            return False
        # A mouse that is only moved does no harm.
        idle_s = root.screensaver_query_info().idle / 1000 if tells_idle else 0
        return max(idle_s, time.monotonic() - quiet_since) >= PAUSE_S

    if not windows.wait_until(has_paused, PATIENCE_S):
        raise RuntimeError("the user is typing or holds a mouse button, so nothing was done — try again in a moment")
