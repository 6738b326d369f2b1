"""Keeps what the user types while a menu is open behind their window, which would take it, and types it for them then."""
import contextlib
import functools
import threading

from Xlib import X, display as xdisplay
from Xlib.ext import xinput, xtest

MOST_S = 1.5  # A program that hangs must not keep the user from their keyboard.
KEYBOARD = 4  # one that is plugged in, not all together
KINDS = {xinput.KeyPress: X.KeyPress, xinput.KeyRelease: X.KeyRelease}


@functools.cache
def connection():
    display = xdisplay.Display()
    display.xinput_query_version()
    return display


def take():
    display = connection()
    devices = display.xinput_query_device(xinput.AllDevices).devices
    keyboards = [device.deviceid for device in devices if device.use == KEYBOARD]
    for keyboard in keyboards:
        modes = (xinput.GrabModeAsync, xinput.GrabModeAsync)
        mask = xinput.KeyPressMask | xinput.KeyReleaseMask
        display.screen().root.xinput_grab_device(keyboard, X.CurrentTime, *modes, False, mask)
    return keyboards


def let_go(keyboards):
    for keyboard in keyboards:
        connection().xinput_ungrab_device(keyboard, X.CurrentTime)
    connection().sync()


def send(keys):
    for kind, key in keys:
        xtest.fake_input(connection(), kind, key)
    # The user still holds the last ones, and lets go where nobody waits for it.
    for key in {key for _, key in keys}:
        xtest.fake_input(connection(), X.KeyRelease, key)
    connection().sync()


@contextlib.contextmanager
def keys():
    """Begins while no key is down."""
    keyboards = take()
    limit = threading.Timer(MOST_S, let_go, [keyboards])
    limit.start()
    try:
        yield
    finally:
        limit.cancel()
        limit.join()
        let_go(keyboards)
        events = [connection().next_event() for _ in range(connection().pending_events())]
        heard = [event for event in events if getattr(event, "evtype", None) in KINDS]
        send([(KINDS[event.evtype], event.data.detail) for event in heard])
