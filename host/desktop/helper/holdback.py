"""Keeps what the user types for the moment in which a program is used behind their back, and then hands it on."""
import contextlib
import threading
import time

from Xlib import X, display as xdisplay
from Xlib.ext import xinput, xtest

import hands
import windows

# A program that hangs must not take the keyboard with it.
LONGEST_S = 5
PATIENCE_S = 10
RELEASE_S = 1
BUTTONS = X.Button1MotionMask | X.Button2MotionMask | X.Button3MotionMask | X.Button4MotionMask | X.Button5MotionMask
IS_REPEAT = 1 << 16


class HeldKeys:
    """Has a connection of its own, so that it can let go while the program is waited for."""

    connection = None

    def __init__(self):
        HeldKeys.connection = HeldKeys.connection or xdisplay.Display()
        self.root = self.connection.screen().root
        self.keyboards = []
        self.lock = threading.Lock()
        self.timer = threading.Timer(LONGEST_S, self.let_go)
        self.timer.daemon = True

    def is_user_busy(self):
        return any(self.connection.query_keymap()) or self.root.query_pointer().mask & BUTTONS

    def take(self):
        """A key that is down would never come up again for the program that it was pressed in."""
        if self.is_user_busy():
            return False
        self.connection.xinput_query_version()
        devices = self.connection.xinput_query_device(xinput.AllDevices).devices
        events = 1 << xinput.KeyPress | 1 << xinput.KeyRelease
        modes = (xinput.GrabModeAsync, xinput.GrabModeAsync)
        for device in devices:
            if device.use == xinput.SlaveKeyboard:
                self.root.xinput_grab_device(device.deviceid, X.CurrentTime, *modes, False, events)
                self.keyboards.append(device.deviceid)
        if self.is_user_busy():
            self.let_go()
            return False
        self.timer.start()
        return True

    def let_go(self):
        with self.lock:
            if not self.keyboards:
                return
            pressed, down = [], set()

            def is_complete():
                while self.connection.pending_events():
                    event = self.connection.next_event()
                    kind = getattr(event, "evtype", None)
                    if kind not in (xinput.KeyPress, xinput.KeyRelease) or event.data["flags"] & IS_REPEAT:
                        continue
                    key = event.data["detail"]
                    pressed.append((X.KeyPress if kind == xinput.KeyPress else X.KeyRelease, key))
                    (down.add if kind == xinput.KeyPress else down.discard)(key)
                return not down

            # Not by the main loop, which belongs to another thread when the time is over.
            end = time.monotonic() + RELEASE_S
            while not is_complete() and time.monotonic() < end:
                time.sleep(0.003)
            for keyboard in self.keyboards:
                self.connection.xinput_ungrab_device(keyboard, X.CurrentTime)
            for kind, key in pressed + [(X.KeyRelease, key) for key in down]:
                xtest.fake_input(self.connection, kind, key)
            self.connection.sync()
            self.keyboards = []


@contextlib.contextmanager
def user_waits():
    if hands.is_holding() or not windows.display.has_extension("XInputExtension"):
        yield
        return
    held = HeldKeys()
    if not windows.wait_until(held.take, PATIENCE_S):
        raise RuntimeError("the user is holding a key or a mouse button, so nothing was done — try again in a moment")
    try:
        yield
    finally:
        held.timer.cancel()
        held.let_go()
