"""Waits until the user pauses: what is used behind their back takes the focus for a moment, and their next key with it."""
import time

from Xlib import X

import hands
import idle
import windows

PATIENCE_S = 20
PAUSE_S = 0.7
AWAY_S = 10  # from the keyboard
# Nobody holds a key for so long: a program has ended, or a connection, before it let go.
STUCK_S = 10
BUTTONS = X.Button1MotionMask | X.Button2MotionMask | X.Button3MotionMask | X.Button4MotionMask | X.Button5MotionMask

_held_since = {}  # by the codes of the keys that are down


def holds_key(now):
    global _held_since
    keymap = enumerate(windows.display.query_keymap())
    codes = [index * 8 + bit for index, byte in keymap for bit in range(8) if byte >> bit & 1]
    _held_since = {code: _held_since.get(code, now) for code in codes}
    return any(now - since < STUCK_S for since in _held_since.values())


def wait_for_pause(takes_keyboard=False):
    """What takes the keyboard waits until the user has left it, or has allowed that."""
    if comes_pause(takes_keyboard):
        return
    if takes_keyboard and not hands.is_keyboard_free():
        raise RuntimeError(
            "this takes the keyboard for a moment, and the user is typing, so nothing was done"
            " — try again when they rest, or with allow_mouse, which permits it"
        )
    raise RuntimeError("the user is typing or holds a mouse button, so nothing was done — try again in a moment")


def comes_pause(takes_keyboard):
    """Waits for it, and answers whether it has come."""
    if hands.is_holding():
        return True
    pause_s = AWAY_S if takes_keyboard and not hands.is_keyboard_free() else PAUSE_S
    quiet_since = time.monotonic()

    def has_paused():
        nonlocal quiet_since
        hands.go_on()
        now = time.monotonic()
        if holds_key(now) or windows.root.query_pointer().mask & BUTTONS:
            quiet_since = now
            return False
        return hands.is_user_at_rest(pause_s, idle.KEYBOARD) or now - quiet_since >= pause_s

    return bool(windows.wait_until(has_paused, PATIENCE_S))
