"""Keeps what the user types while a menu or steps behind their window would take it, and types it for them afterwards."""
import functools
import select
import threading
import time

from Xlib import X, display as xdisplay
from Xlib.ext import xinput, xtest

MOST_S = 1.5  # without an answer: a program that hangs must not keep the user from their keyboard
CHECK_S = 0.01
KEYBOARD = 4  # one that is plugged in, not all together
OURS = "Virtual core XTEST keyboard"
KINDS = {xinput.KeyPress: X.KeyPress, xinput.KeyRelease: X.KeyRelease}


_answered_at = 0.0


def note_answer():
    """Of a program that is read meanwhile, which may be slow but does not hang."""
    global _answered_at
    _answered_at = time.monotonic()


@functools.cache
def connection():
    display = xdisplay.Display()
    display.xinput_query_version()
    return display


class Keys:
    """Begins and ends while no key is down. Steps that type go on with `ours`, and hear of the user's first key."""

    def __init__(self, ours=None, heard=lambda _: None):
        self.keyboards = {}
        self.kept = []
        self.is_over = threading.Event()
        self.take(but=ours)
        self.thread = threading.Thread(target=self.listen, args=(heard,), daemon=True)
        self.thread.start()

    def take(self, but=None):
        devices = connection().xinput_query_device(xinput.AllDevices).devices
        for device in devices:
            if device.use == KEYBOARD and device.name != but and device.deviceid not in self.keyboards:
                modes = (xinput.GrabModeAsync, xinput.GrabModeAsync)
                mask = xinput.KeyPressMask | xinput.KeyReleaseMask
                connection().screen().root.xinput_grab_device(device.deviceid, X.CurrentTime, *modes, False, mask)
                self.keyboards[device.deviceid] = device.name

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.give_back()

    def listen(self, heard):
        while not self.read():
            if self.is_over.is_set():
                return
        heard(self.kept[0][1])
        note_answer()
        while not self.is_over.wait(CHECK_S):
            if time.monotonic() > _answered_at + MOST_S:
                return self.let_go()

    def read(self):
        """Answers whether there is any."""
        select.select([connection()], [], [], CHECK_S)
        events = [connection().next_event() for _ in range(connection().pending_events())]
        heard = [event for event in events if getattr(event, "evtype", None) in KINDS]
        self.kept += [(KINDS[event.evtype], event.data.detail) for event in heard]
        return bool(self.kept)

    def let_go(self, name=None):
        for keyboard in [keyboard for keyboard in self.keyboards if name in (None, self.keyboards[keyboard])]:
            connection().xinput_ungrab_device(keyboard, X.CurrentTime)
            del self.keyboards[keyboard]
        connection().sync()

    def give_back(self, but=None):
        self.is_over.set()
        self.thread.join()
        self.let_go(OURS)
        end = time.monotonic() + MOST_S
        sent = self.send(but)
        while self.keyboards and any(connection().query_keymap()) and time.monotonic() < end:
            sent |= self.send(but)
        self.let_go()
        sent |= self.send(but)
        for key in sent:
            xtest.fake_input(connection(), X.KeyRelease, key)
        connection().sync()

    def send(self, but):
        self.read()
        keys, self.kept = [(kind, key) for kind, key in self.kept if key != but], []
        for kind, key in keys:
            xtest.fake_input(connection(), kind, key)
        connection().sync()
        return {key for _, key in keys}
